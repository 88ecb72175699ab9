// A fixture: the real program on a virtual display, with a film, and a script or the player's own interface.
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <iostream>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/numbers.h"
#include "platform/files.h"
#include "tests/app/player.h"
#include "tests/app/script_start.h"
#include "tests/support/eventually.h"
#include "tests/support/film.h"
#include "tests/support/mpv_remote.h"
#include "tests/support/shell.h"
#include "tests/support/virtual_display.h"

namespace qv::test {

class Playback : public testing::Test {
protected:
    Playback() { make_film(player.folder / "film.mkv", "2"); }

    // A failed test shows what the player last wrote, and how it ended if it did.
    void TearDown() override {
        if (!HasFailure() || !running) return;
        const auto exit_code = running->process.wait_before(std::chrono::seconds(1));
        std::cout << "The player " << (exit_code ? "ended with " + std::to_string(*exit_code) : "still runs")
                  << " and wrote:\n"
                  << player.text_of("errors");
    }

    void set(const char* name, const std::string& value) { player.environment.push_back({name, value}); }

    // Runs this script as the interface, behind the script_start, until it ends. A fault in it fails the
    // test, and so does a film that `play` cannot open.
    platform::Finished run(const std::string& script, int exit_code = 0) {
        player.write("script.js", script_start + R"(
            const play = async (...source) => {
                let hasBegun = false, isOpen = false;  // a jump in the film before may have ended only now
                mpv.on("event", ({ event }) => {
                    hasBegun ||= event === "start-file";
                    isOpen ||= hasBegun && event === "playback-restart";
                });
                mpv.command("loadfile", source);
                await until(() => isOpen);
            };
            ui.place("video", { x: 0, y: 0, width: 320, height: 240 });
            try {)" + script + "} finally { ui.close(); }");
        set("QVUI_PAYLOAD", player.folder / "script.js");
        set("QVUI_MUTE", "1");
        auto done = player.run();
        EXPECT_EQ(done.exit_code, exit_code) << done.errors;
        EXPECT_FALSE(done.errors.contains("/script.js:")) << done.errors;
        return done;
    }

    // All that mpv keeps of the places in films.
    std::string kept_places(const std::string& folder = "") const {
        std::string places;
        for (const auto& place : platform::readable_entries(player.folder / "data/mpv-home/places" / folder))
            places += platform::read_file(place.path).value_or("");
        return places;
    }

    // Starts the player's own interface; what it writes goes to the file "errors".
    MpvRemote start(std::vector<std::string> sources, const std::string& sound_output = "null") {
        set("QVUI_MPV_EXTRA",
            "ao=" + sound_output + ";input-ipc-server=" + (player.folder / "socket").native());
        sources.insert(sources.begin(), {"-c", R"(exec "$0" "$@" 2>errors)", player.program.native()});
        auto command = player.command(std::move(sources));
        command.program = "/bin/sh";
        running = platform::start_program(command).value();
        return MpvRemote(player.folder / "socket");
    }

    // For the first film, whose events may come before mpv can be reached.
    static bool comes_to_know(MpvRemote& mpv, const std::string& property) {
        return eventually([&] {
            return mpv.command({"expand-text", "${?" + property + ":yes}"}).text() == "yes";
        });
    }

    static bool plays_within(MpvRemote& mpv, double begin, double end) {
        return eventually([&] {
            const auto time = parse_decimal(mpv.command({"expand-text", "${=time-pos:}"}).text());
            return time >= begin && time < end && mpv.property("pause") == Json(false);
        });
    }

    // Has mpv wait for this list on a silent disk. The player knows the playlist of before, and whoever
    // connects from now on reaches the mpv that takes this one's place. `mpv` must stay connected until then.
    void hang(MpvRemote& mpv, const std::string& list) const {
        mpv.command({"observe_property", 1, "playlist"});
        mpv.wait_for("property-change");  // the player has listened for longer, and was told first
        mpv.send({"loadlist", "lavf://" + list, "append"});
        std::filesystem::remove(player.folder / "socket");
    }

    void quit_with_capital_q() const {
        shell("xdotool search --sync --onlyvisible --name Quorvane windowfocus --sync key Q");
        EXPECT_EQ(running->process.wait_before(std::chrono::seconds(30)), 0);
        shell("xdotool keyup Q");  // it may still be down when the window closes at once
    }

    const VirtualDisplay display;
    Player player;
    std::optional<platform::Started> running;
};

}  // namespace qv::test
