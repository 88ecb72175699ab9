// The window of the player's own interface under a window manager (openbox).
#include <fmt/core.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <string>
#include <vector>

#include "tests/app/player.h"
#include "tests/support/eventually.h"
#include "tests/support/film.h"
#include "tests/support/mpv_remote.h"
#include "tests/support/screen.h"
#include "tests/support/shell.h"
#include "tests/support/silent_server.h"
#include "tests/support/virtual_display.h"

namespace qv::app {
namespace {

using test::eventually;
using test::shell;

class InterfaceWindow : public testing::Test {
protected:
    InterfaceWindow() {
        while (desktop.output.next_line().value() != "started") {
        }
        // As red as its picture's edge: nothing but the pointer stands out.
        test::run_ffmpeg({"-f", "lavfi", "-i", "color=red:s=64x36:r=5", "-t", "60", "-c:v", "mpeg4",
                          player.folder / "film.mkv"});
    }

    test::MpvRemote start(std::vector<std::string> arguments) {
        player.environment.push_back(
            {"QVUI_MPV_EXTRA", "ao=null;osc=no;input-ipc-server=" + (player.folder / "socket").native()});
        running = platform::start_program(player.command(std::move(arguments))).value();
        return test::MpvRemote(player.folder / "socket");
    }

    static std::string window() {
        return shell("xdotool search --sync --onlyvisible --classname quorvane2 | tail -n 1 | tr -d '\\n'");
    }

    // Whether the pointer is seen there, over the film's one colour.
    static bool sees_arrow(int x, int y) {
        const std::string pixels =
            shell(fmt::format("ffmpeg -v error -f x11grab -video_size 24x24 -i $DISPLAY+{},{} -frames:v 1 -f "
                              "rawvideo -pix_fmt gray -",
                              x - 8, y - 8));
        return pixels.find_first_not_of(pixels.front()) != std::string::npos;
    }

    const test::VirtualDisplay display;
    test::Player player;
    platform::Started desktop = platform::start_program({.program = "/usr/bin/openbox",
                                                         .arguments = {"--startup", "echo started"},
                                                         .environment = {{"HOME", player.folder.native()}},
                                                         .output = platform::Stream::pipe})
                                    .value();
    std::optional<platform::Started> running;
};

TEST_F(InterfaceWindow, HidesTheArrowWhileAFilmPlaysAndThePointerRestsOnThePicture) {
    shell("xdotool mousemove 400 400");
    auto mpv = start({"--fullscreen", "film.mkv"});
    EXPECT_TRUE(eventually([] { return !sees_arrow(400, 400); }));

    mpv.set("cursor-autohide", "no");
    shell("sleep 0.5; xdotool mousemove 500 400");
    EXPECT_TRUE(sees_arrow(500, 400));
    mpv.set("cursor-autohide", 200);
    shell("sleep 0.5; xdotool mousemove 600 1060 sleep 1");
    EXPECT_TRUE(sees_arrow(600, 1060));  // where the controller would be

    shell("xdotool mousemove 600 400");
    EXPECT_TRUE(eventually([] { return !sees_arrow(600, 400); }));
    const std::string id = window();
    const auto other =
        platform::start_program({.program = "/usr/bin/xev", .output = platform::Stream::pipe}).value();
    shell("xdotool search --sync --name 'Event Tester' windowfocus");
    EXPECT_TRUE(eventually([] { return sees_arrow(600, 400); }));
    shell("xdotool windowfocus " + id);
    EXPECT_TRUE(eventually([] { return !sees_arrow(600, 400); }));
    mpv.command({"seek", 100, "absolute-percent"});
    EXPECT_TRUE(eventually([] { return sees_arrow(600, 400); }));
}

// mpv may let the text wait for its next event. Where it does, about one start in ten stayed black.
TEST_F(InterfaceWindow, InvitesToDropAFilm) {
    constexpr platform::Rect below_title_bar{10, 30, 640, 60};
    const test::Screen screen;
    for (int start_number = 0; start_number < 5; ++start_number) {
        start({});
        const auto window = screen.wait_for_window();
        const auto is_text_seen = [&] {
            const auto pixels = screen.picture(window, below_title_bar).pixels;
            int bright = 0;
            for (std::size_t i = 0; i < pixels.size(); i += 4) bright += pixels[i] > std::byte{200} ? 1 : 0;
            return bright > 100;
        };
        EXPECT_TRUE(eventually(is_text_seen));
        running->process.ask_to_end();
        running->process.wait();
    }
}

TEST_F(InterfaceWindow, StaysOnTopAsMpvIsTold) {
    player.write("data/config/mpv.conf", "ontop=yes\n");
    start({"film.mkv"});
    const std::string id = window();
    const auto is_above = [&] { return shell("xprop -id " + id + " _NET_WM_STATE").contains("_ABOVE"); };
    EXPECT_TRUE(eventually(is_above));
    shell("xdotool windowfocus --sync " + id + " key T");
    EXPECT_TRUE(eventually([&] { return !is_above(); }));

    shell("xdotool key ctrl+m");  // the mini player
    EXPECT_TRUE(eventually(is_above));
    shell("sleep 0.5; xdotool key ctrl+m");
    EXPECT_TRUE(eventually([&] { return !is_above(); }));
}

TEST_F(InterfaceWindow, IsMovedByItsPictureUnlessAScriptMayHaveASliderThere) {
    player.write("data/mpv-home/input.conf", "MBTN_LEFT cycle pause\n");
    auto mpv = start({"film.mkv"});
    const std::string id = window();
    const auto is_moved_at = [&](int y) {
        const std::string place = "xdotool getwindowgeometry " + id;
        const std::string before = shell(place);
        shell(fmt::format("xdotool mousemove --window {} 300 {} mousedown 1", id, y));
        for (int step = 0; step < 10; ++step) shell("xdotool mousemove_relative 3 3 sleep 0.05");
        shell("xdotool mouseup 1 sleep 0.2");
        return shell(place) != before;
    };
    const auto bind = [&](const char* section) {
        mpv.command({"define-section", section, "MBTN_LEFT ignore", "force"});
        mpv.command({"enable-section", section});
    };
    constexpr int middle = 300;
    constexpr int below = 600;
    EXPECT_TRUE(eventually([&] { return is_moved_at(below); }));
    bind("input_forced_click");  // a script's key
    EXPECT_TRUE(eventually([&] { return is_moved_at(below); }));
    bind("input");  // a controller made from mpv's own
    EXPECT_FALSE(is_moved_at(below));
    EXPECT_TRUE(eventually([&] { return is_moved_at(middle); }));
    bind("slider");
    EXPECT_FALSE(is_moved_at(middle));
}

TEST_F(InterfaceWindow, IsNamedAfterTheFilmWithoutSecrets) {
    auto mpv = start({"film.mkv"});
    const std::string name = "xdotool getwindowname " + window();
    EXPECT_TRUE(eventually([&] { return shell(name) == "film.mkv – Quorvane 2\n"; }));

    const test::SilentServer server;
    std::string link = server.url("");
    const std::string host = link.substr(link.rfind('/') + 1);
    mpv.command({"loadfile", "http://zoe:word@" + host + "?key=word"});
    EXPECT_TRUE(eventually([&] { return shell(name) == host + " – Quorvane 2\n"; }));
    // mpv itself takes what is behind the last slash, also behind one that is part of a signature.
    mpv.command({"loadfile", "http://zoe:word@" + host + "/a.mkv?key=some%2Fword"});
    EXPECT_TRUE(eventually([&] { return shell(name) == "a.mkv – Quorvane 2\n"; }));
    mpv.command({"stop"});
    EXPECT_TRUE(eventually([&] { return shell(name) == "Quorvane 2\n"; }));
}

TEST_F(InterfaceWindow, ShowsMpvsStatisticsAtTheirKey) {
    auto mpv = start({"film.mkv"});
    shell("xdotool windowfocus --sync " + window() + " key I");
    EXPECT_TRUE(eventually([&] {  // its keys for further pages
        return write_json(mpv.property("input-bindings")).contains("stats/__forced");
    }));
}

}  // namespace
}  // namespace qv::app
