// What a viewer has set up for mpv counts in the player's own interface, too.
#include <gmock/gmock.h>

#include "tests/app/playback_fixture.h"
#include "tests/support/network_namespace.h"
#include "tests/support/silent_disk.h"

namespace qv {
namespace {

using test::eventually;
using test::shell;

struct ViewersConfiguration : test::Playback {
    int wait_for_the_end() const {
        return running->process.wait_before(std::chrono::seconds(30)).value_or(-1);
    }
    static void to_window(const std::string& action) {
        shell("xdotool search --sync --onlyvisible --name Quorvane " + action);
    }
};

TEST_F(ViewersConfiguration, DecidesWhatItsKeysAndTheCloseButtonDo) {
    const auto desktop =
        platform::start_program({.program = "/usr/bin/openbox",
                                 .arguments = {"--startup", "touch " + (player.folder / "ready").native()},
                                 .environment = {{"HOME", player.folder.native()}}});
    ASSERT_TRUE(eventually([&] { return player.has("ready"); }));
    player.install(platform::read_file(QV_SOURCE_FOLDER "/interface/interface.js").value());
    test::make_film(player.folder / "long.mkv", "120");
    player.write("data/mpv-home/input.conf", "CLOSE_WIN quit-watch-later\nCtrl+n set sub-delay 2\n");
    auto mpv = start({"long.mkv"});
    ASSERT_TRUE(comes_to_know(mpv, "time-pos"));
    shell("xdotool search --sync --onlyvisible --name Quorvane windowactivate --sync key ctrl+n");
    EXPECT_TRUE(eventually([&] { return mpv.number("sub-delay") == 2; }));
    mpv.command({"seek", 60, "absolute+exact"});
    ASSERT_TRUE(plays_within(mpv, 60, 110));
    shell("xdotool key alt+F4");  // as the title bar's button
    EXPECT_EQ(wait_for_the_end(), 0);
    mpv = start({"long.mkv"});
    EXPECT_TRUE(plays_within(mpv, 60, 110));
    // Also where something has just taken the film's place that cannot be played.
    player.write("broken.mkv", "no film");
    EXPECT_EQ(player.run({"broken.mkv"}).exit_code, 0);
    EXPECT_TRUE(eventually([&] { return mpv.property("idle-active") == Json(true); }));
    shell("xdotool key alt+F4");
    EXPECT_EQ(wait_for_the_end(), 0);
    mpv = start({"long.mkv"});
    EXPECT_TRUE(plays_within(mpv, 60, 110));
}

TEST_F(ViewersConfiguration, ClosesTheWindowWithTheLastFilmWhereItIsNotToStayOpen) {
    player.write("data/config/mpv.conf", "keep-open=no\n");
    start({"film.mkv", "film.mkv"});
    EXPECT_EQ(wait_for_the_end(), 0);
}

TEST_F(ViewersConfiguration, HasAFilmThatAnotherProgramOpensWaitUntilThePlayerIsReady) {
    RUN_IN_OWN_NETWORK();
    const std::string places = player.folder / "data/places";
    player.write("data/config/mpv.conf", "resume-playback=no\nwatch-later-directory=" + places + "\n");
    test::SilentDisk disk(places);
    disk.fall_silent();
    auto mpv = start({});  // the player still looks for the places
    mpv.command({"loadfile", "film.mkv"});
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    EXPECT_EQ(mpv.command({"expand-text", "${?duration:opened}"}), Json(""));
    disk.answer();
    EXPECT_TRUE(plays_within(mpv, 0, 2));
}

TEST_F(ViewersConfiguration, HasMpvRunItsPlugins) {
    player.write("data/mpv-home/scripts/plugin.so", platform::read_file(QV_MPV_PLUGIN).value());
    auto mpv = start({"film.mkv"});
    EXPECT_TRUE(eventually([&] { return mpv.number("sub-delay") == 2; })) << player.text_of("errors");
}

}  // namespace
}  // namespace qv
