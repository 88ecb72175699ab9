// The real program under a window manager (openbox) on a virtual display, with an interface that does what it
// is told.
//
//     DesktopPlayer player("color=red:s=64x36");      // a film by ffmpeg's lavfi, filling the window
//     EXPECT_EQ(player.run("await ui.frame(false); return mpv.windowBorder().width"), "0");
//
// Link PkgConfig::WINDOWS. Everything that fails throws.
#pragma once

#include <fmt/core.h>

#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

#include "tests/app/player.h"
#include "tests/app/script_start.h"
#include "tests/support/film.h"
#include "tests/support/mpv_remote.h"
#include "tests/support/process_status.h"
#include "tests/support/screen.h"
#include "tests/support/virtual_display.h"

namespace qv::test {

class DesktopPlayer {
public:
    // The traces go to the files "fs.log" and "rz.log", standard error to "errors".
    explicit DesktopPlayer(const std::string& film, std::vector<platform::EnvironmentChange> switches = {}) {
        while (desktop_.output.next_line().value() != "started") {
        }
        run_ffmpeg(
            {"-f", "lavfi", "-i", film, "-t", "2", "-c:v", "mpeg4", "-q:v", "2", files.folder / "film.mkv"});
        files.write("script.js", script_start + script);
        auto command = files.command({"-c", R"(exec "$0" 2>errors)", files.program.native()});
        command.program = "/bin/sh";
        command.output = platform::Stream::pipe;
        switches.insert(switches.begin(), {{"QVUI_PAYLOAD", (files.folder / "script.js").native()},
                                           {"QVUI_MUTE", "1"},
                                           {"QVUI_FS_LOG", (files.folder / "fs.log").native()},
                                           {"QVUI_RZ_LOG", (files.folder / "rz.log").native()}});
        command.environment.insert(command.environment.end(), switches.begin(), switches.end());
        program_ = platform::start_program(command).value();
        next_answer();
        remote_.emplace(files.folder / "socket");
    }

    // Runs the body of an async function and returns its value as JSON. It finds the script_start,
    // `fill()`, `follows` (whether `resize` is answered by `fill`), `sharp(width)`, `morph(…)`, and in
    // `heard` the sizes, "resizing" and presses so far.
    std::string run(const std::string& body) {
        remote_->set("title", fmt::format("/* {} */ {}", ++runs_, body));
        return next_answer();
    }
    // The outer rectangle, on the desktop.
    platform::Rect bounds() {
        const Json all = parse_json(run("return Object.values(ui.bounds())")).value();
        const auto at = [&](std::size_t index) {
            return static_cast<int>(all.array()[index].as_f64().value());
        };
        return {at(0), at(1), at(2), at(3)};
    }
    // 0xRRGGBB at a point of the desktop.
    std::uint32_t colour(int x, int y) const { return screen.colour(screen.root(), {x, y}); }
    static void xdotool(const std::string& words) {
        if (platform::run_program({.program = "/bin/sh", .arguments = {"-c", "xdotool " + words}})
                .value()
                .exit_code != 0)
            throw std::runtime_error("xdotool " + words);
    }
    std::uint32_t process() const { return program_->process.id(); }
    // The processor time of all its threads so far.
    double processor_ms() const { return ProcessStatus(process()).processor_time().count(); }
    int wait_for_exit() const { return program_->process.wait_before(std::chrono::seconds(60)).value(); }

    const VirtualDisplay display;
    const Screen screen;
    Player files;

private:
    static constexpr const char* script = R"(
        const fill = () => ui.place("video", { x: 0, y: 0, ...ui.size() });
        const sharp = (width) => until(() => mpv.producerStats().ringWidth === width && !mpv.fsAnimBusy());
        async function morph(...target) {
            const before = heard.length;
            const answer = mpv.miniMorph(...target);
            if (answer) await until(() => heard.length > before);
            return answer;
        }
        let follows = true;
        let heard = [];
        let playing = false;
        ui.on("resize", ({ width, height }) => { heard.push(`${width}x${height}`); if (follows) fill(); });
        ui.on("pointer", ({ type }) => type === "press" && heard.push(type));
        mpv.on("resizing", ({ on }) => heard.push(on ? "on" : "off"));
        mpv.on("event", ({ event, name, data }) => {
            playing ||= event === "playback-restart";
            if (name !== "title" || !data.startsWith("/*")) return;
            eval(`(async () => { ${data} })()`)
                .catch((error) => `${error}; heard ${heard}`)
                .then((value) => console.log(JSON.stringify(value ?? null)));
        });
        mpv.init([["idle", true], ["loop", "inf"], ["input-ipc-server", "socket"]], [["title", "string"]]);
        fill();
        mpv.command("loadfile", ["film.mkv"]);
        await until(() => playing && mpv.windowBorder().height > 0).then(() => sharp(1280)).catch(ui.close);
        console.log("ready");
    )";

    std::string next_answer() {
        auto line = program_->output.next_line();
        if (!line) throw std::runtime_error("the player has ended: " + files.text_of("errors"));
        return *std::move(line);
    }

    platform::Started desktop_ = platform::start_program({.program = "/usr/bin/openbox",
                                                          .arguments = {"--startup", "echo started"},
                                                          .environment = {{"HOME", files.folder.native()}},
                                                          .output = platform::Stream::pipe})
                                     .value();
    std::optional<platform::Started> program_;
    std::optional<MpvRemote> remote_;
    int runs_ = 0;
};

}  // namespace qv::test
