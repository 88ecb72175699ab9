// What the command line asks for arrives at the interface, through the whole program.
#include <gmock/gmock.h>

#include "tests/app/player.h"
#include "tests/support/virtual_display.h"

namespace qv::test {
namespace {

TEST(Launch, InterfaceLearnsWhatThePlayerWasStartedWith) {
    VirtualDisplay display;
    Player player;
    player.write("film.mkv", "");
    player.install(R"(
        const mpv = native("mpv");
        const told = [mpv.startedWithFile(), mpv.takePendingFiles(), mpv.takeFullscreenRequest(), mpv.hidden()];
        console.log(JSON.stringify(told));
        ui.close();
    )");
    const auto done = player.run({"--fullscreen", "film.mkv", "https://example.org/film", "missing.mkv"});
    EXPECT_EQ(done.exit_code, 0) << done.errors;
    EXPECT_EQ(done.output, "[true,[\"" + (player.folder / "film.mkv").native() +
                               "\",\"https://example.org/film\"],true,false]\n");
    // The window's title says which version an installed copy is.
    EXPECT_THAT(player.text_of("data/updater.log"), testing::HasSubstr(" title Quorvane 2 (not installed: "));
}

}  // namespace
}  // namespace qv::test
