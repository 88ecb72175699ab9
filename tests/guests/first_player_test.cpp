#include "src/guests/first_player.h"

#include <gtest/gtest.h>

#include <chrono>
#include <optional>
#include <thread>

#include "platform/request_channel.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::guests {
namespace {

using namespace std::chrono_literals;

// Others find the channel by the same rule.
TEST(FirstPlayer, HasAChannelForEachUserAndFolder) {
    EXPECT_EQ(guest_pipe_name("/Data", "1001"), "quorvane2-window-197cdafa3b5a34ee");
    EXPECT_EQ(guest_pipe_name("/dATA", ""), "quorvane2-window-0db103e1d854a318");
}

struct AskFirstPlayer : testing::Test {
    test::TemporaryFolder folder;
    test::TemporaryVariable session{"XDG_RUNTIME_DIR", folder.path().native()};
};

TEST_F(AskFirstPlayer, ReturnsItsAnswerOrSaysWhyThereIsNone) {
    EXPECT_EQ(ask_first_player("window", "[]"), AskOutcome::not_asked);

    struct Case {
        std::optional<std::string> answer;  // without one it hangs up
        std::string failure;                // empty for success
    };
    const Case cases[] = {
        {R"({"ok":true,"more":1})", ""},
        {R"({"ok":false,"error":"the disk is full"})", "the disk is full"},
        {R"({"ok":false})", "the first player refused"},
        {R"({"ok":"yes"})", "the first player went before it answered"},
        {std::nullopt, "the first player went before it answered"},
    };
    auto server = platform::RequestServer::serve("window").value();
    for (const Case& c : cases) {
        std::jthread player([&] {
            auto guest = server.accept().value();
            EXPECT_EQ(guest.receive(10s), R"(["/a"])");
            if (c.answer) guest.send(*c.answer, 10s).value();
        });
        const auto outcome = ask_first_player("window", R"(["/a"])");
        EXPECT_EQ(outcome ? "" : outcome.error().message(), c.failure);
        EXPECT_EQ(outcome == AskOutcome::done, c.failure.empty());
    }
}

}  // namespace
}  // namespace qv::guests
