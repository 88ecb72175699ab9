#include "src/guests/guest_server.h"

#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "src/guests/first_player.h"
#include "src/guests/waiting_changes.h"
#include "src/guests/window_requests.h"
#include "tests/support/eventually.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::guests {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

struct GuestServerTest : testing::Test {
    static std::string ask(const std::string& request) {
        const auto asked = ask_first_player("window", request);
        if (!asked) return asked.error().message();
        return *asked == AskOutcome::done ? "done" : "nobody there";
    }

    test::TemporaryFolder folder;
    test::TemporaryVariable session{"XDG_RUNTIME_DIR", folder.path().native()};
    test::TemporaryVariable data{"QVUI_DATA_DIR", folder.path().native()};
};

TEST_F(GuestServerTest, DistinguishesRequestsAndNotifiesTheInterfaceOfEach) {
    std::atomic<int> notes = 0;
    const auto server = GuestServer::start("window", [&] {
        ++notes;
        for (const WindowRequest& request : window_requests().take()) {
            window_requests().answer(request.id, request.paths.empty() ? "" : request.paths.front());
        }
    });
    EXPECT_EQ(ask("[]"), "done");
    EXPECT_EQ(ask(R"(["not this one","/b"])"), "not this one");
    ASSERT_TRUE(leave_guest_changes(folder.path(), "{}"));
    EXPECT_EQ(ask(R"("changes")"), "done");
    EXPECT_EQ(notes, 3);
    EXPECT_EQ(ask(R"("changes")"), "done");  // those are known already
    for (const char* wrong : {"", "save", "5", "null", R"({"changes":1})", R"(["/a",1])", "\"\xff\""}) {
        EXPECT_EQ(ask(wrong), "not a request") << wrong;
    }
    EXPECT_EQ(notes, 3);
    EXPECT_THAT(take_guest_changes(), ElementsAre("{}"));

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
