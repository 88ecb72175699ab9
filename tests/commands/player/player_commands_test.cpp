#include "src/commands/player/player_commands.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "platform/environment.h"
#include "src/windows/mpv/lib_mpv.h"
#include "tests/support/interface.h"
#include "tests/support/no_window.h"

namespace qv::commands {
namespace {

std::vector<host::Module> player(Launch launch = {}) {
    static test::NoWindow window;
    const auto player = windows::new_player_state(windows::libmpv_path(), false, {});
    player->window = &window;
    Commands commands;
    add_player_commands(commands, std::move(launch), player);
    return std::move(commands).modules().value();
}

TEST(PlayerCommands, TellOnceWhatTheLaunchAskedFor) {
    test::TestInterface interface(player({.sources = {"/a.mkv", "magnet:?xt=1"}, .fullscreen = true}));
    const std::string ask = R"(
        const mpv = native("mpv");
        return [mpv.startedWithFile(), mpv.takePendingFiles(), mpv.takeFullscreenRequest()];
    )";
    EXPECT_EQ(interface.run(ask), R"([true,["/a.mkv","magnet:?xt=1"],true])");
    EXPECT_EQ(interface.run(ask), R"([true,[],false])");
}

TEST(PlayerCommands, GuestWindowsKnowTheirNumber) {
    test::TestInterface interface(player());
    const std::pair<const char*, const char*> cases[] = {
        {"+3", "[true,3]"}, {"-1", "[true,0]"}, {"4294967296", "[true,0]"}, {"", "[true,0]"}};
    platform::set_environment("QV_GUEST_DIR", "/somewhere");
    for (const auto& [number, expected] : cases) {
        platform::set_environment("QV_GUEST_INDEX", number);
        EXPECT_EQ(interface.run("return [native('mpv').isGuest(), native('mpv').guestIndex()]"), expected);
    }
    platform::remove_environment("QV_GUEST_DIR");
    platform::remove_environment("QV_GUEST_INDEX");
    EXPECT_EQ(interface.run("return [native('mpv').isGuest(), native('mpv').guestIndex()]"), "[false,0]");
}

TEST(PlayerCommands, FoldersAndFilesAreMadeWhenAskedFor) {
    const std::string data = testing::TempDir() + "player_commands";
    platform::set_environment("QVUI_DATA_DIR", data);
    test::TestInterface interface(player());
    EXPECT_EQ(interface.run("return native('mpv').dataDir()"), "\"" + data + "\"");
    EXPECT_EQ(interface.run("return native('mpv').screenshotDir()"), "\"" + data + "/screenshots\"");
    EXPECT_TRUE(std::filesystem::is_directory(data + "/screenshots"));
    EXPECT_EQ(
        interface.run(R"(
        const mpv = native("mpv");
        mpv.mpvConfSet("volume", 80);
        mpv.mpvConfSet("sub-font", "Noto Sans");
        mpv.mpvConfSet("mute", true);
        mpv.mpvConfSet("volume", null);
        return mpv.userMpvConf();
    )"),
        "{\"path\":\"" + data + R"(/config/mpv.conf","options":[["sub-font","Noto Sans"],["mute","true"]]})");
    platform::remove_environment("QVUI_DATA_DIR");
    std::filesystem::remove_all(data);
}

}  // namespace
}  // namespace qv::commands
