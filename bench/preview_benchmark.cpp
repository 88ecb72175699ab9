// Hover previews in the real program, under openbox on a virtual display. Each line names its goal for an
// otherwise idle machine without a graphics card. The self-test's figures come first.
//
//     preview_benchmark
#include <fmt/core.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <thread>

#include "tests/app/desktop_player.h"

using namespace qv;
using namespace std::chrono_literals;
using test::DesktopPlayer;

namespace {

constexpr const char* helpers = R"(
    let asked = 0;
    let answer = null;
    mpv.on("preview", ({ ok, error }) => answer(ok || error));
    globalThis.hover = (time) => new Promise((done) => {
        answer = done;
        mpv.previewAsked(++asked, true);
        mpv.previewFrame(asked, "long.mkv", "long.mkv", time, 320, true, 200);
    });
    globalThis.timed = async (work) => {
        const began = performance.now();
        await work();
        return Math.round(10 * (performance.now() - began)) / 10;
    };
    globalThis.box = { x: 400, y: 400, width: 320, height: 180, radii: [8, 8, 8, 8], opacity: 0.9 };
    ui.place("preview", box);
)";

// Sixty moves a second, with one request in flight, as interface/interface.js has it.
constexpr const char* sweep = R"(
    const drops = () => ["frame-drop-count", "decoder-frame-drop-count"].reduce((sum, name) => sum + mpv.getProperty(name, "int64"), 0);
    const before = drops();
    let wanted = 0;
    let following = null;
    async function follow() {
        for (let shown = null; shown !== wanted; ) await hover(shown = wanted);
        following = null;
    }
    for (const began = performance.now(); performance.now() - began < 10000; ) {
        await sleep(1000 / 60);
        wanted = (performance.now() - began) / 600;
        following ??= follow();
    }
    return `${await timed(() => following)} ms behind, ${drops() - before} dropped`;
)";

void self_test(const test::Player& files, const std::string& film, const char* cycles, const char* goal) {
    fmt::print("{} ({})\n", film, goal);
    std::istringstream report(files.run({"--preview-selftest", "out", "--width=320", cycles, film}).output);
    for (std::string line; std::getline(report, line);) {
        if (line.contains("AFTER") || line.contains("core added") || line.contains("cycles"))
            fmt::print("{}\n", line);
    }
}

struct Threads {
    int count = 0;
    long wake_ups = 0;
};

Threads preview_threads(const DesktopPlayer& player) {
    Threads threads;
    for (const auto& task :
         std::filesystem::directory_iterator(fmt::format("/proc/{}/task", player.process()))) {
        std::ifstream status(task.path() / "status");
        std::string word;
        status >> word >> word;
        if (!word.starts_with("mpv-preview")) continue;
        ++threads.count;
        for (long switches = 0; status >> word;)
            if (word == "voluntary_ctxt_switches:" && status >> switches) threads.wake_ups += switches;
    }
    return threads;
}

// Takes turns with and without the preview, so that a change of the machine's load meets both.
void cost_over_1080p60() {
    DesktopPlayer player("testsrc2=s=1920x1080:r=60");
    std::filesystem::copy_file(player.files.folder / "film.mkv", player.files.folder / "long.mkv");
    player.run(std::string(helpers) + "await ui.fullscreen(true); await sharp(1920)");
    const auto ms_a_frame = [&](const char* script) {
        player.run(script);
        const auto presented = [&] { return std::stod(player.run("return mpv.producerStats().presented")); };
        const double frames = presented();
        const double ms = player.processor_ms();
        std::this_thread::sleep_for(2s);
        return (player.processor_ms() - ms) / (presented() - frames);
    };
    std::array<double, 7> extra{};
    for (double& ms : extra) {
        ms = ms_a_frame("ui.place('preview', box); await hover(1)");
        ms -= ms_a_frame("ui.place('preview', null)");
    }
    std::ranges::sort(extra);
    fmt::print("over 1080p60: median {:.2f} ms of processor time more a frame, {:.2f} to {:.2f} (1)\n",
               extra[extra.size() / 2], extra.front(), extra.back());
}

void hovers() {
    DesktopPlayer player("color=s=64x36");
    const auto& folder = player.files.folder;
    player.run("mpv.setProperty('pause', true)");
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=1920x1080:r=24:d=4", "-c:v", "libx264", "-preset",
                      "veryfast", "-b:v", "6M", "-g", "48", folder / "part.mkv"});
    test::run_ffmpeg({"-stream_loop", "7", "-i", folder / "part.mkv", "-c", "copy", folder / "long.mkv"});
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=640x360:r=24:d=4", "-c:v", "libx264", "-preset",
                      "veryfast", "-g", "1", folder / "keyframes.mkv"});
    test::run_ffmpeg({"-i", folder / "keyframes.mkv", "-c:v", "libx264", "-preset", "veryfast", "-g", "1",
                      "-pix_fmt", "yuv420p10le", "-color_trc", "smpte2084", folder / "pq.mkv"});
    self_test(player.files, "long.mkv", "--cycles=20",
              "median 90 ms, worst 200 ms; 70 MB; cycles within 20 MB");
    self_test(player.files, "keyframes.mkv", "--cycles=0", "median 15 ms");
    self_test(player.files, "pq.mkv", "--cycles=0", "the same with the tone filter");

    player.run(std::string(helpers) +
               "mpv.setProperty('pause', false); mpv.command('loadfile', ['long.mkv']); await sleep(2000)");
    fmt::print("first hover: {} ms (350)\n", player.run("return timed(() => hover(7.1))"));
    fmt::print(
        "previewFrame returns: {} ms (1)\n",
        player.run("let shown; const ms = await timed(() => { shown = hover(3); }); await shown; return ms"));
    fmt::print("sweep: {} (250 ms, 0)\n", player.run(sweep));
    fmt::print("loadfile with a parked core: {} ms (50)\n",
               player.run("return timed(() => mpv.command('loadfile', ['long.mkv']))"));

    player.run("await sleep(1000); mpv.setProperty('pause', true); await hover(1)");
    std::this_thread::sleep_for(8s);
    const Threads rest = preview_threads(player);
    std::this_thread::sleep_for(2s);
    fmt::print("8 s after a hover: {} threads (the idle one), {} wake-ups in 2 s (0)\n", rest.count,
               preview_threads(player).wake_ups - rest.wake_ups);
}

}  // namespace

int main() {
    hovers();
    cost_over_1080p60();
}
