#include "src/guests/guest_server.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "src/guests/first_player.h"
#include "src/guests/window_requests.h"
#include "tests/support/eventually.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::guests {
namespace {

using namespace std::chrono_literals;

struct GuestServerTest : testing::Test {
    static std::string ask(const std::string& request) {
        const auto asked = ask_first_player("window", request);
        if (!asked) return asked.error().message();
        return *asked == AskOutcome::done ? "done" : "nobody there";
    }

    test::TemporaryFolder folder;
    test::TemporaryVariable session{"XDG_RUNTIME_DIR", folder.path().native()};
};

TEST_F(GuestServerTest, NotifiesTheInterfaceOfEachRequest) {
    std::atomic<int> notes = 0;
    const auto server = GuestServer::start("window", [&] {
        ++notes;
        for (const WindowRequest& request : window_requests().take()) {
            window_requests().answer(request.id, request.paths.empty() ? "" : request.paths.front());
        }
    });
    EXPECT_EQ(ask("[]"), "done");
    EXPECT_EQ(ask(R"(["not this one","/b"])"), "not this one");
    EXPECT_EQ(notes, 2);
    for (const char* wrong : {"", "save", "5", "null", R"({"paths":[]})", R"(["/a",1])", "\"\xff\""}) {
        EXPECT_EQ(ask(wrong), "not a request") << wrong;
    }
    EXPECT_EQ(notes, 2);

    server->stop();
    EXPECT_EQ(ask("[]"), "nobody there");
}

// Another player of the same data folder, which runs already.
TEST_F(GuestServerTest, IsFollowedByTheNextOneThatWaits) {
    const auto answer_with = [](const char* text) {
        return [text] {
            for (const WindowRequest& request : window_requests().take()) {
                window_requests().answer(request.id, text);
            }
        };
    };
    const auto first = GuestServer::start("window", answer_with("the first"));
    const auto second = GuestServer::start("window", answer_with("the second"));
    EXPECT_EQ(ask("[]"), "the first");
    first->stop();
    std::string answer;
    EXPECT_TRUE(test::eventually([&] { return (answer = ask("[]")) != "nobody there"; }));
    EXPECT_EQ(answer, "the second");
    second->stop();
}

}  // namespace
}  // namespace qv::guests
