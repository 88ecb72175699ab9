// The window's effects in the real program, under openbox on a virtual display of 60 Hz. Each line names its
// goal for an otherwise idle machine. Frames are counted in the program's own trace.
//
//     window_benchmark [glide|morph|morphs|drag|glass|idle …]
#include <fmt/core.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <fstream>
#include <set>
#include <sstream>
#include <thread>
#include <vector>

#include "tests/app/desktop_player.h"

using namespace qv;
using namespace std::chrono_literals;
using platform::now_ms;
using test::DesktopPlayer;

namespace {

constexpr const char* film = "testsrc2=s=1920x1080:r=60";
constexpr const char* red_film = "color=red:s=1280x720:r=24";
constexpr auto trace_delay = 2500ms;

struct Frames {
    std::size_t count = 0;
    std::size_t sizes = 0;  // how often the size changed
    double longest_gap = 0;
    double first_of_last_size = 0;  // its time
};

Frames frames_between(const DesktopPlayer& player, double begin, double end) {
    std::this_thread::sleep_for(trace_delay);
    std::istringstream trace(player.files.text_of("fs.log"));
    Frames frames;
    double last = begin;
    std::string last_size;
    for (std::string line; std::getline(trace, line);) {
        const double time = std::stod(line);
        if (!line.contains(" frame ") || time < begin || time > end) continue;
        ++frames.count;
        const std::string size = line.substr(line.rfind(' '));
        if (std::exchange(last_size, size) != size) {
            ++frames.sizes;
            frames.first_of_last_size = time;
        }
        frames.longest_gap = std::max(frames.longest_gap, time - std::exchange(last, time));
    }
    return frames;
}

double number(DesktopPlayer& player, const std::string& script) { return std::stod(player.run(script)); }

// Of the threads that the effects run on.
long wake_ups(const DesktopPlayer& player) {
    long count = 0;
    const std::string process = std::to_string(player.process());
    for (const auto& task : std::filesystem::directory_iterator("/proc/" + process + "/task")) {
        std::ifstream status(task.path() / "status");
        std::string word;
        std::string name;
        status >> word >> name;
        if (task.path().filename() != process && name != "qv-compositor" && name != "mpv-render") continue;
        for (long switches = 0; status >> word;)
            if (word == "voluntary_ctxt_switches:" && status >> switches) count += switches;
    }
    return count;
}

// The first one also has to get the memory for the larger window. The looks before the first frame in
// fullscreen test the curtain (platform/linux/curtain.h).
void glide_once(bool again) {
    DesktopPlayer player(red_film);
    if (again)
        player.run(
            "await ui.fullscreen(true); await sharp(1920); await ui.fullscreen(false); await sharp(1280)");
    const int start = player.bounds().x + 1;
    std::vector<double> misses;  // the times of looks at a point that lies in every box
    std::jthread watcher([&](std::stop_token stop) {
        const test::Screen screen;
        for (; !stop.stop_requested(); std::this_thread::sleep_for(4ms)) {
            const double time = now_ms();
            if (screen.colour(screen.root(), {start + 1270, 540}) < 0x800000) misses.push_back(time);
        }
    });
    const double began = number(player, R"(mpv.fsAnimEnter(220);
        const resized = new Promise((done) => ui.on("resize", () => done(mpv.glassMs())));
        ui.fullscreen(true); return resized)");
    const double sharp = number(player, "await sharp(1920); return mpv.glassMs()");
    watcher = {};
    const Frames frames = frames_between(player, began, began + 220 + 17);
    const auto ours =
        std::ranges::count_if(misses, [&](double at) { return at > frames.first_of_last_size; });
    fmt::print(
        "glide, {}: {} pictures (13), longest gap {:.1f} ms (25), sharp after {:.0f} ms (200); looks without "
        "the picture: {} before the first frame in fullscreen, {} from it on (0)\n",
        again ? "second" : "first", frames.count, frames.longest_gap, sharp - began - 220,
        std::ssize(misses) - ours, ours);
}

void glide() {
    glide_once(false);
    glide_once(true);
}

void morph() {
    DesktopPlayer player(red_film);
    const double began = number(player, R"(await ui.frame(false); await sleep(300); heard = [];
        const began = mpv.glassMs(); await morph(0, 0, 480, 270, true, 16, 300, false); return began)");
    const Frames frames = frames_between(player, began, began + 300 + 17);
    fmt::print("morph: {} pictures (16), longest gap {:.1f} ms (34), target exact {}, heard {}\n",
               frames.count, frames.longest_gap, player.bounds() == platform::Rect(1424, 794, 480, 270),
               player.run("return heard"));
}

void morphs() {
    DesktopPlayer player(red_film);
    fmt::print("morphs, 100 to their target with one resize each: {}\n", player.run(R"(
        ui.aspect(16 / 9);
        let reached = 0;
        const missed = [];
        for (let i = 0; i < 100; ++i) {
            await ui.frame(i >= 50);
            heard = [];
            const { width, height } = mpv.windowBorder();  // the client area has the aspect
            const [x, y, w, h] = i % 2 ? [100, 100, 1280, 720] : [900, 700, 480, 270];
            const target = await morph(x, y, w + width, h + height, false, 0, 300, i % 2 === 1);
            if (JSON.stringify(target) === JSON.stringify(ui.bounds()) && heard.length === 1) ++reached;
            else missed.push({ i, target, bounds: ui.bounds(), heard });
        }
        return { reached, missed };)"));
}

void drag() {
    DesktopPlayer player(red_film);
    player.run("await ui.frame(false); await sleep(300); heard = []");
    const platform::Rect start = player.bounds();
    std::string moves = fmt::format("mousemove {} {} mousedown 1", start.x + 2, start.y + 300);
    for (int step = 1; step <= 120; ++step)
        moves += fmt::format(" mousemove {} {} sleep 0.016", start.x + 2 + 4 * step, start.y + 300);
    const double began = now_ms();
    player.xdotool(moves + " mouseup 1");
    const double ended = now_ms();
    const Frames frames = frames_between(player, began, ended);
    std::istringstream trace(player.files.text_of("rz.log"));
    int strays = 0;
    for (std::string line; std::getline(trace, line);) {
        if (std::stod(line) > began && line.contains("poschanged") &&
            !line.ends_with(fmt::format(",{},{}", start.right(), start.bottom())))
            ++strays;
    }
    fmt::print(
        "drag: {:.0f} of {:.0f} steps a second shown (50 of 60), opposite edge moved {} times (0), heard "
        "{}\n",
        static_cast<double>(frames.sizes) * 1000 / (ended - began), 120'000 / (ended - began), strays,
        player.run("return heard.filter((each) => !each.includes('x'))"));
}

void play_with_glass(const char* mode, bool placed) {
    DesktopPlayer player(film, {{"QVUI_GLASS", mode}});
    player.run("await ui.fullscreen(true); await sharp(1920)");
    if (placed) player.run("ui.place('qvui-video-picture', { x: 360, y: 920, width: 1200, height: 120 })");
    const auto presented = [&] { return number(player, "return mpv.producerStats().presented"); };
    const double began = now_ms();
    const double pictures_before = presented();
    const double ms_before = player.processor_ms();
    std::this_thread::sleep_for(5s);
    const double ms = player.processor_ms() - ms_before;
    const double pictures = presented() - pictures_before;
    const Frames frames = frames_between(player, began, now_ms());
    player.run("mpv.destroy()");
    const std::string log = player.files.text_of("errors");
    const auto after = [&](std::string_view words) {
        const auto at = log.find(words);
        return at == std::string::npos ? 0 : std::stod(log.substr(at + words.size()));
    };
    fmt::print(
        "glass {}, {}: {:.2f} ms processor time a picture, {} pictures in {} frames, a copy takes {:.2f} ms "
        "(1)\n",
        mode, placed ? "placed" : "not placed", ms / pictures, pictures, frames.count,
        after("CPU recording copies ") / std::max(after("MB, copies "), 1.0));
}

// The second may cost 2 % more than the first, the third 3 ms more.
void glass() {
    play_with_glass("off", false);
    play_with_glass("slang", false);
    play_with_glass("slang", true);
}

void idle() {
    DesktopPlayer player(red_film);
    player.run(
        R"(mpv.setProperty("pause", true); ui.place("qvui-video-picture", { x: 0, y: 170, width: 400, height: 100 });
        await morph(0, 0, 480, 270, true, 16, 300, false); mpv.fsAnimEnter(220); await ui.fullscreen(true);
        await sleep(3720))");
    const long before = wake_ups(player);
    std::this_thread::sleep_for(10s);
    fmt::print("idle: {} wake-ups of the window's, the compositor's and the render thread in 10 s (0)\n",
               wake_ups(player) - before);
}

}  // namespace

int main(int count, char** arguments) {
    const std::set<std::string> wanted(arguments + 1, arguments + count);
    const std::pair<const char*, void (*)()> all[] = {{"glide", glide}, {"morph", morph}, {"morphs", morphs},
                                                      {"drag", drag},   {"glass", glass}, {"idle", idle}};
    for (const auto& [name, measure] : all)
        if (wanted.empty() || wanted.contains(name)) measure();
}
