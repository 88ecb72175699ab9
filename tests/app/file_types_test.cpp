// The whole program on a desktop: the installer's hooks, the registration at start, the interface's commands.
#include <gmock/gmock.h>

#include "tests/app/scripted_player.h"
#include "tests/support/scratch_desktop.h"

namespace qv::test {
namespace {

using testing::HasSubstr;

constexpr const char* our_entry = "app.quorvane2.desktop";

struct OnTheDesktop : ScriptedPlayer {
    OnTheDesktop() { desktop.install("other", "true %U", {"video/x-matroska", "video/mp4"}); }

    void hook(const std::string& name) {
        EXPECT_EQ(player.run({"--installer-" + name, "2.0.1"}).exit_code, 0);
    }

    std::string answer_of(const std::string& call) {
        return run("mpv." + call +
                   ".catch((error) => error.message).then((answer) => {"
                   "console.log(answer); ui.close(); });")
            .output;
    }

    ScratchDesktop desktop{player.folder};
};

TEST_F(OnTheDesktop, FilmsAndMagnetLinksReachThePlayerFromInstallToUninstall) {
    player.install("console.log('opened ' + native('mpv').takePendingFiles().join()); ui.close();");
    desktop.run("xdg-mime", {"default", "other.desktop", "video/mp4"});
    hook("after-install");
    hook("after-update");
    EXPECT_THAT(player.text_of("data/updater.log"), HasSubstr(" file types registered\n"));
    EXPECT_EQ(desktop.opener_of("video/mp4"), "other.desktop");

    player.write("a film.mkv", "\x1a\x45\xdf\xa3\x8b\x42\x82\x88matroska");  // xdg-open goes by the content
    const std::string magnet = "magnet:?xt=urn:btih:" + std::string(40, 'a') + "&dn=A%20film";
    for (const char* opener : {"gio open", "xdg-open"}) {
        for (const std::string& source : {(player.folder / "a film.mkv").native(), magnet}) {
            // The player inherits the pipe, so this returns when the player has ended.
            auto command = player.command({"-c", std::string(opener) + R"( "$0" | cat)", source});
            command.program = "/bin/sh";
            const auto done = platform::run_program(command).value();
            EXPECT_THAT(done.output, HasSubstr("opened " + source + "\n")) << opener << ": " << done.errors;
            EXPECT_THAT(done.errors, testing::Not(HasSubstr("[shell]")));
        }
    }

    hook("before-uninstall");
    EXPECT_EQ(desktop.opener_of("video/x-matroska"), "other.desktop");
    EXPECT_EQ(desktop.opener_of("x-scheme-handler/magnet"), "");
}

TEST_F(OnTheDesktop, AnInstalledCopyRegistersAtItsStart) {
    player.install("");
    auto started = command("");
    started.errors = platform::Stream::pipe;
    auto running = start(started);
    auto line = running.errors.next_line();
    while (line && !line->starts_with("[shell]")) line = running.errors.next_line();
    running.process.kill();
    running.process.wait();
    EXPECT_EQ(line, "[shell] file types registered (scheme 3)");
    EXPECT_EQ(desktop.opener_of("video/x-matroska"), our_entry);
    EXPECT_EQ(answer_of("shellHandlerState()"), "all\n");
    EXPECT_EQ(answer_of("shellHandlerSet(false)"), "not a portable copy\n");
}

TEST_F(OnTheDesktop, APortableCopyRegistersOnlyWhenAsked) {
    player.install("", "stick/current");
    player.write("stick/Update.exe", "");
    player.write("stick/.portable", "");
    hook("after-install");
    EXPECT_THAT(player.text_of("data/updater.log"),
                HasSubstr("file types: a portable copy, not registered\n"));
    EXPECT_EQ(answer_of("shellHandlerState()"), "none\n");

    EXPECT_EQ(answer_of("shellHandlerSet(true)"), "all\n");
    EXPECT_EQ(desktop.opener_of("video/x-matroska"), our_entry);
    hook("after-update");
    EXPECT_THAT(player.text_of("data/updater.log"), HasSubstr(" file types registered\n"));

    EXPECT_EQ(answer_of("shellHandlerSet(false)"), "none\n");
    EXPECT_EQ(desktop.opener_of("video/x-matroska"), "other.desktop");

    std::filesystem::create_directory(player.folder / "guest");
    player.environment.push_back({"QV_GUEST_DIR", (player.folder / "guest").native()});
    EXPECT_EQ(answer_of("shellHandlerSet(true)"),
              "a window opened by another player does not register the file types\n");
}

TEST_F(OnTheDesktop, ThePackagedMpvIsFoundWithItsIcon) {
    player.environment.push_back({"XDG_DATA_DIRS", "/usr/share"});
    player.write(".config/mimeapps.list", "[Default Applications]\nvideo/mp4=mpv.desktop\n");
    EXPECT_THAT(
        answer_of("detectPlayers().then(JSON.stringify)"),
        testing::StartsWith(R"({"players":[{"id":"mpv","installed":true,"opensVideo":true,)"
                            R"("icon":"data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAADAAAAAw)"));  // 48 × 48
}

}  // namespace
}  // namespace qv::test
