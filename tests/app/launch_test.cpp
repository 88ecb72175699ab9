// What the command line asks for arrives at the interface, through the whole program.
#include <gmock/gmock.h>

#include <chrono>
#include <thread>

#include "platform/clock.h"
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

TEST(Launch, InterfaceCanRestartThePlayer) {
    VirtualDisplay display;
    Player player;
    player.install(R"(
        const runs = Number(localStorage.getItem("runs")) + 1;
        localStorage.setItem("runs", String(runs));
        console.log("run " + runs);
        if (runs === 1) native("mpv").restart();
        else ui.close();
    )");
    EXPECT_EQ(player.run_unseen(), 0);
    const platform::Deadline deadline = std::chrono::seconds(20);
    const auto log = [&] { return player.text_of("data/quorvane.log"); };
    while (log().find("run 2\n[quorvane] exit clean=true") == std::string::npos && !deadline.passed()) {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    EXPECT_THAT(log(), testing::HasSubstr("run 2\n[quorvane] exit clean=true"));
    EXPECT_THAT(player.text_of("data/quorvane.prev.log"), testing::HasSubstr("run 1\n"));
}

}  // namespace
}  // namespace qv::test
