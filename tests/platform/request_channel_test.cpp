#include "platform/request_channel.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <thread>

#include "platform/files.h"
#include "platform/folders.h"
#include "tests/support/another_user.h"
#include "tests/support/second_process.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::platform {
namespace {

using namespace std::chrono_literals;

class Requests : public testing::Test {
protected:
    Requests() {
        if (!test::played_part().empty()) return;  // both processes meet in the first one's folder
        // Longer than the 107 bytes that a socket's own path may have.
        const auto session = folder_ / std::string(120, 'x');
        std::filesystem::create_directory(session);
        session_.emplace("XDG_RUNTIME_DIR", session.native());
    }

    test::TemporaryFolder folder_;
    std::optional<test::TemporaryVariable> session_;
};

TEST_F(Requests, AreAnsweredAcrossProcesses) {
    if (test::played_part() == "guest") {
        auto channel = RequestChannel::open("window", 10s);
        ASSERT_TRUE(channel) << channel.error().message();
        ASSERT_TRUE(channel->send(std::string(3'000'000, 'x'), 10s));
        test::say(channel->receive(10s).value());
        return;
    }
    auto server = RequestServer::serve("window");
    ASSERT_TRUE(server) << server.error().message();
    test::SecondProcess guest("guest");
    auto channel = server->accept();
    ASSERT_TRUE(channel);
    EXPECT_EQ(channel->receive(10s)->size(), 3'000'000U);
    EXPECT_TRUE(channel->send(R"({"ok":true})", 10s));
    channel->wait_for_hang_up(10s);
    EXPECT_EQ(guest.heard(), R"({"ok":true})");
}

TEST_F(Requests, FindNobodyAfterACrashAndANewServerTakesTheName) {
    EXPECT_EQ(RequestChannel::open("window", 10s).error().kind(), ErrorKind::not_found);
    if (test::played_part() == "server") {
        const auto server = RequestServer::serve("window");
        test::say("serving");
        test::wait_to_be_killed();
    }
    test::SecondProcess first("server");
    ASSERT_EQ(first.heard(), "serving");
    EXPECT_TRUE(RequestChannel::open("window", 10s));
    EXPECT_EQ(RequestServer::serve("window").error().kind(), ErrorKind::busy);
    first.process().kill();
    first.process().wait();
    const auto start = Clock::now();
    EXPECT_EQ(RequestChannel::open("window", 10s).error().kind(), ErrorKind::not_found);
    EXPECT_LT(Clock::now() - start, 1s);
    EXPECT_TRUE(RequestServer::serve("window"));
}

TEST_F(Requests, KeepTheirDeadlines) {
    auto server = RequestServer::serve("window").value();
    auto asking = RequestChannel::open("window", 10s).value();
    auto serving = server.accept().value();
    EXPECT_EQ(asking.receive(20ms).error().kind(), ErrorKind::timed_out);
    EXPECT_EQ(asking.send(std::string(10'000'000, 'x'), 20ms).error().kind(), ErrorKind::timed_out);
    serving.wait_for_hang_up(20ms);  // nobody hangs up, and it comes back all the same

    std::vector<RequestChannel> waiting;  // nobody serves them, until no more can even wait
    for (;;) {
        auto next = RequestChannel::open("window", 20ms);
        if (!next) {
            EXPECT_EQ(next.error().kind(), ErrorKind::busy);
            break;
        }
        waiting.push_back(*std::move(next));
    }
}

TEST_F(Requests, EndAtTheLineOrWithTheConnection) {
    auto server = RequestServer::serve("window").value();
    struct Case {
        std::string sent;
        std::optional<std::string> received;
        ErrorKind failure = ErrorKind::other;
    };
    const std::string endless(16 * 1024 * 1024, 'x');
    for (const Case& c : {Case{"one\ntwo", "one"}, Case{"", ""}, Case{"\xff", {}, ErrorKind::invalid_input},
                          Case{endless, {}, ErrorKind::too_large}}) {
        std::jthread asking([&] {
            auto channel = RequestChannel::open("window", 10s).value();
            (void)channel.send(c.sent, 10s);
        });
        const auto received = server.accept()->receive(10s);
        ASSERT_EQ(received.has_value(), c.received.has_value());
        if (received) {
            EXPECT_EQ(*received, *c.received);
        } else {
            EXPECT_EQ(received.error().kind(), c.failure);
        }
    }
}

TEST_F(Requests, StopWhenTheServerIsStopped) {
    auto server = RequestServer::serve("window").value();
    std::jthread accepting([&] { EXPECT_EQ(server.accept().error().kind(), ErrorKind::closed); });
    std::this_thread::sleep_for(10ms);
    server.stop();
    accepting.join();
    EXPECT_EQ(RequestChannel::open("window", 10s).error().kind(), ErrorKind::not_found);
}

// The folder of the sockets keeps other users out. These two stand for the day when that door is open.
TEST_F(Requests, OfAnotherUserAreNeitherSentNorHeard) {
    if (::geteuid() != 0) GTEST_SKIP() << "only the administrator can play another user";
    session_.emplace("XDG_RUNTIME_DIR", folder_.path().native());
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    std::ranges::copy((runtime_folder().value() / "window").native(), address.sun_path);
    const auto* target = reinterpret_cast<const sockaddr*>(&address);

    const Descriptor their_server(::socket(AF_UNIX, SOCK_STREAM, 0));
    ASSERT_EQ(::bind(their_server.get(), target, sizeof address), 0);
    test::as_another_user([&] { ASSERT_EQ(::listen(their_server.get(), 1), 0); });
    EXPECT_EQ(RequestChannel::open("window", 1s).error().kind(), ErrorKind::access_denied);

    auto server = RequestServer::serve("window").value();
    for (const auto& path :
         {folder_.path(), runtime_folder().value(), std::filesystem::path(address.sun_path)}) {
        std::filesystem::permissions(path, std::filesystem::perms::all);
    }
    const Descriptor their_question(::socket(AF_UNIX, SOCK_STREAM, 0));
    test::as_another_user(
        [&] { ASSERT_EQ(::connect(their_question.get(), target, sizeof address), 0) << errno; });
    ASSERT_EQ(::write(their_question.get(), "theirs\n", 7), 7);
    auto ours = RequestChannel::open("window", 1s);
    ASSERT_TRUE(ours->send("ours", 1s));
    EXPECT_EQ(server.accept()->receive(1s), "ours");
}

}  // namespace
}  // namespace qv::platform
