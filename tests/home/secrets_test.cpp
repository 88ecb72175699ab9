#include "src/home/secrets.h"

#include <gtest/gtest.h>

#include "tests/support/second_process.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::home {
namespace {

using test::TemporaryVariable;

TEST(Secrets, BelongToTheDataFolder) {
    {
        const TemporaryVariable usual("QVUI_DATA_DIR", std::nullopt);
        EXPECT_EQ(stored_secret_target("opensubtitles"), "app.quorvane2.opensubtitles");
    }
    const TemporaryVariable unnamed("QVUI_DATA_DIR", "");
    EXPECT_EQ(stored_secret_target("opensubtitles"), "app.quorvane2.opensubtitles.run-cbf29ce484222325");
    const TemporaryVariable other("QVUI_DATA_DIR", "a");
    EXPECT_EQ(stored_secret_target("plugin.x"), "app.quorvane2.plugin.x.run-af63dc4c8601ec8c");
}

// Whoever asked the secret service here would get its error.
TEST(Secrets, AreKeptNowhereElse) {
    if (test::played_part().empty()) {
        const test::TemporaryFolder home;
        test::SecondProcess alone("alone", {{"DBUS_SESSION_BUS_ADDRESS", "unix:path=/none"},
                                            {"HOME", home.path().native()},
                                            {"QVUI_DATA_DIR", home.path().native()}});
        EXPECT_EQ(alone.heard(), "refused");
        EXPECT_TRUE(std::filesystem::is_empty(home.path()));
        return;
    }
    EXPECT_FALSE(write_stored_secret("opensubtitles", "session", "secret"));
    EXPECT_FALSE(read_stored_secret("opensubtitles", "session"));
    EXPECT_FALSE(delete_stored_secret("opensubtitles", "session"));

    const TemporaryVariable guest("QV_GUEST_DIR", "/somewhere");
    EXPECT_EQ(write_stored_secret("opensubtitles", "session", "secret").error().message(),
              "not kept in a window opened by another player");
    EXPECT_EQ(read_stored_secret("opensubtitles", "session").value(), std::nullopt);
    EXPECT_TRUE(delete_stored_secret("opensubtitles", "session"));
    test::say(HasFailure() ? "accepted" : "refused");
}

}  // namespace
}  // namespace qv::home
