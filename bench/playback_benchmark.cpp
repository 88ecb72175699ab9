// The player beside the system's own mpv: the same films, the same display, in turns. Prints the median of
// all rounds. Each road meets its like: the software renderer `mpv --vo=x11`, OpenGL `mpv --vo=gpu`. Both
// players follow the sound and show the controller.
//
//     playback_benchmark [ROUNDS] [sw|opengl] [start|seek|play|pause|files|cores …]
//
// On a busy machine `chrt -r 10 build/release/playback_benchmark …` (as root) keeps the others out of the
// way.
#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "bench/measure.h"
#include "platform/clock.h"
#include "platform/processes.h"
#include "platform/program.h"
#include "tests/support/film.h"
#include "tests/support/mpv_remote.h"
#include "tests/support/process_status.h"
#include "tests/support/screen.h"
#include "tests/support/virtual_display.h"

using namespace qv;
using namespace std::chrono_literals;
using platform::Clock;

namespace {

using Figures = std::map<std::string, std::vector<double>>;

double processor_seconds(std::uint32_t process) {
    return test::ProcessStatus(process).processor_time().count() / 1000;
}

double megabytes(std::uint32_t process) { return test::ProcessStatus(process).megabytes(); }

// A way to the screen: its name in QVUI_RENDERER, and the options that make mpv do the same work.
struct Road {
    std::string renderer;
    std::vector<std::string> mpv_options;
};

class Bench {
public:
    explicit Bench(Road road) : road_(std::move(road)) {
        std::string name = (std::filesystem::temp_directory_path() / "quorvane-bench-XXXXXX").native();
        if (!mkdtemp(name.data())) throw std::runtime_error("no temporary folder");
        folder_ = name;
        // It grows brighter with every frame, so that a look at one pixel tells the time.
        test::run_ffmpeg({"-f", "lavfi", "-i", "color=white:s=1280x720:r=30:d=40,fade=in:d=40", "-ss", "5",
                          "-c:v", "libx264", "-preset", "ultrafast", "-g", "150", folder_ / "brighter.mkv"});
        test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=1920x1080:r=60:d=20", "-f", "lavfi", "-i",
                          "sine=d=20", "-c:v", "libx264", "-preset", "ultrafast", "-c:a", "aac",
                          folder_ / "film.mkv"});
        test::make_film(folder_ / "short.mkv", "1");
    }
    ~Bench() {
        std::error_code ignored;
        std::filesystem::remove_all(folder_, ignored);
    }
    Bench(const Bench&) = delete;
    Bench& operator=(const Bench&) = delete;

    void start(bool player) {
        const Running running = run(player, "brighter.mkv");
        until_colour(running, begun);
        note(player, "start to the first frame, ms", bench::seconds_since(running.begin) * 1000);
        note(player, "… processor time until then, ms", processor_seconds(running.id()) * 1000);
        note(player, "… peak memory (RSS) until then, MB",
             test::ProcessStatus(running.id()).peak_megabytes());
    }

    void seek(bool player) {
        Running running = run(player, "brighter.mkv");
        test::MpvRemote mpv(folder_ / "socket");
        until_colour(running, begun);
        for (const bool paused : {false, true}) {
            mpv.set("pause", paused);
            for (const int target : {20, 5, 27, 12, 3}) {
                std::this_thread::sleep_for(200ms);
                const auto begin = Clock::now();
                mpv.command({"seek", target, "absolute+exact"});
                const int wanted = grey_of(target);
                until_colour(running, [&](int grey) { return grey >= wanted - 3 && grey <= wanted + 10; });
                note(player,
                     paused ? "exact seek to its frame while paused, ms" : "exact seek to its frame, ms",
                     bench::seconds_since(begin) * 1000);
            }
        }
    }

    void play(bool player) {
        Running running = run(player, "film.mkv");
        test::MpvRemote mpv(folder_ / "socket");
        screen_.resize(running.window, {1920, 1080});
        std::this_thread::sleep_for(2s);
        const auto drops = [&] {
            return mpv.number("frame-drop-count") + mpv.number("decoder-frame-drop-count");
        };
        const double dropped = drops();
        const double before = processor_seconds(running.id());
        const double display = processor_seconds(static_cast<std::uint32_t>(display_.process()));
        const double position = mpv.number("time-pos");
        std::this_thread::sleep_for(8s);
        const double due = (mpv.number("time-pos") - position) * 60;
        const double shown = due - (drops() - dropped);
        const double own = processor_seconds(running.id()) - before;
        const double server = processor_seconds(static_cast<std::uint32_t>(display_.process())) - display;
        note(player, "processor ms for each 1080p frame shown", (own + server) * 1000 / shown);
        note(player, "… of which the X server's", server * 1000 / shown);
        note(player, "… frames shown, % of 60 a second", 100 * shown / due);
        note(player, "… memory (PSS), MB", megabytes(running.id()));
        note(player, "… peak memory (RSS), MB", test::ProcessStatus(running.id()).peak_megabytes());
    }

    void pause(bool player) {
        Running running = run(player, "film.mkv");
        test::MpvRemote mpv(folder_ / "socket");
        mpv.set("pause", true);
        std::this_thread::sleep_for(12s);  // the script engine puts its spare threads to rest after ten
        const double before = processor_seconds(running.id());
        std::this_thread::sleep_for(5s);
        note(player, "processor ms in a paused second",
             (processor_seconds(running.id()) - before) * 1000 / 5);
        const test::ProcessStatus status(running.id());
        note(player, "… threads", static_cast<double>(status.thread_names().size()));
        note(player, "… network sockets", status.network_sockets());
    }

    void files(bool player) {
        Running running = run(player, "short.mkv");
        test::MpvRemote mpv(folder_ / "socket");
        double early = 0;
        const auto begin = Clock::now();
        for (int i = 1; i <= 200; ++i) {
            mpv.command({"loadfile", (folder_ / "short.mkv").native()});
            mpv.wait_for("start-file");
            mpv.wait_for("playback-restart");
            if (i == 40) early = megabytes(running.id());
        }
        note(player, "opening one of 200 files in a row, ms", bench::seconds_since(begin) * 1000 / 200);
        note(player, "memory after 40 of them, MB", early);
        note(player, "memory after all of them, MB", megabytes(running.id()));
    }

    // Only the player can have more than one core.
    void cores(bool player) {
        if (!player) return;
        std::ofstream(folder_ / "cores.js") << R"(
            const mpv = native("mpv");
            const [film] = mpv.takePendingFiles();
            ui.place("video", { x: 0, y: 0, width: 640, height: 360 });
            for (let i = 0; i < 50; ++i) {
                mpv.init([["ao", "null"]], []);
                const playing = new Promise((done) => {
                    const off = mpv.on("event", (e) => { if (e.event === "playback-restart") { off(); done(); } });
                });
                mpv.command("loadfile", [film]);
                await playing;
                mpv.destroy();
                console.log("ended");
            })";
        platform::Command command = command_for(true, "short.mkv");
        command.environment.push_back({"QVUI_PAYLOAD", (folder_ / "cores.js").native()});
        command.output = platform::Stream::pipe;
        auto started = platform::start_program(command).value();
        double early = 0;
        const auto begin = Clock::now();
        for (int ended = 1; ended <= 50; ++ended) {
            if (!started.output.next_line()) throw std::runtime_error("the player has ended");
            if (ended == 10) early = megabytes(started.process.id());
        }
        note(player, "a core that comes, plays and goes, ms", bench::seconds_since(begin) * 1000 / 50);
        note(player, "memory after 10 of them, MB", early);
        note(player, "memory after 50 of them, MB", megabytes(started.process.id()));
    }

    void print() const {
        fmt::print("{:<46} {:>10} {:>10}\n", "renderer " + road_.renderer, "the player", "mpv");
        for (const std::string& name : order_) {
            const auto middle = [&](const Figures& figures) -> std::string {
                const auto found = figures.find(name);
                if (found == figures.end()) return "-";
                auto values = found->second;
                std::ranges::sort(values);
                return fmt::format("{:.1f}", values[values.size() / 2]);
            };
            fmt::print("{:<46} {:>10} {:>10}\n", name, middle(ours_), middle(theirs_));
        }
    }

private:
    struct Running {
        platform::Started program;
        Clock::time_point begin;
        xcb_window_t window = 0;
        std::uint32_t id() const { return program.process.id(); }
    };

    platform::Command command_for(bool player, const char* film) const {
        const std::string socket = folder_ / "socket";
        platform::Command command{.program = "/usr/bin/mpv"};
        if (player) {
            command.program = platform::program_path().value().parent_path() / "quorvane2";
            command.environment = {{"QVUI_DATA_DIR", (folder_ / "data").native()},
                                   {"QVUI_RENDERER", road_.renderer},
                                   {"QVUI_SYNC", "audio"},
                                   {"QVUI_MPV_EXTRA", "ao=null;input-ipc-server=" + socket}};
        } else {
            command.arguments = {"--no-config", "--ao=null", "--geometry=1280x720+0+0", "--keep-open",
                                 "--input-ipc-server=" + socket};
            command.arguments.insert(command.arguments.end(), road_.mpv_options.begin(),
                                     road_.mpv_options.end());
        }
        command.arguments.push_back(folder_ / film);
        command.environment.push_back({"DISPLAY", std::getenv("DISPLAY")});
        return command;
    }

    Running run(bool player, const char* film) {
        std::filesystem::remove(folder_ / "socket");
        // What a window has shown stays on a ground without a colour.
        screen_.paint_ground(0xffffff);
        while (screen_.find_window()) std::this_thread::sleep_for(10ms);
        const auto begin = Clock::now();
        Running running{platform::start_program(command_for(player, film)).value(), begin};
        while (!screen_.find_window())
            if (running.program.process.wait_before(2ms)) throw std::runtime_error("it does not play");
        running.window = *screen_.find_window();
        return running;
    }

    static bool begun(int grey) { return grey > 20 && grey < 120; }
    static int grey_of(int second) { return (second + 5) * 255 / 40; }

    template <class Test>
    void until_colour(const Running& running, Test test) const {
        for (const platform::Deadline deadline = 20s; !deadline.passed();
             std::this_thread::sleep_for(500us)) {
            const int grey = static_cast<int>(screen_.colour(running.window, {600, 300}) & 0xffU);
            if (test(grey)) return;
        }
        throw std::runtime_error("the picture does not come");
    }

    void note(bool player, const std::string& name, double value) {
        if (std::ranges::find(order_, name) == order_.end()) order_.push_back(name);
        (player ? ours_ : theirs_)[name].push_back(value);
    }

    const Road road_;
    const test::VirtualDisplay display_;
    const test::Screen screen_;
    std::filesystem::path folder_;
    std::vector<std::string> order_;
    Figures ours_;
    Figures theirs_;
};

void compare(const Road& road, int rounds, const std::vector<std::string>& wanted) {
    struct Part {
        const char* name;
        void (Bench::*measure)(bool);
        int turns = 1;  // in each round
    };
    const Part parts[] = {{"start", &Bench::start, 10}, {"seek", &Bench::seek},   {"play", &Bench::play},
                          {"pause", &Bench::pause},     {"files", &Bench::files}, {"cores", &Bench::cores}};
    Bench bench(road);
    const auto take_turns = [&](const Part& part) {
        for (const bool player : {false, true}) {
            try {
                (bench.*part.measure)(player);
            } catch (const std::exception& error) {
                fmt::print("{} of {}: {}\n", part.name, player ? "the player" : "mpv", error.what());
            }
        }
    };
    for (int round = 0; round < rounds; ++round)
        for (const Part& part : parts)
            if (wanted.empty() || std::ranges::find(wanted, part.name) != wanted.end())
                for (int turn = 0; turn < part.turns; ++turn) take_turns(part);
    bench.print();
}

}  // namespace

int main(int count, char** words) {
    std::vector<std::string> wanted(words + std::min(count, 2), words + count);
    const int rounds = count > 1 ? std::atoi(words[1]) : 3;
    const Road roads[] = {{"sw", {"--vo=x11"}}, {"opengl", {"--vo=gpu", "--gpu-context=x11egl", "--gpu-sw"}}};
    std::vector<Road> named;
    for (const Road& road : roads)
        if (std::erase(wanted, road.renderer) > 0) named.push_back(road);
    if (named.empty()) named.assign(std::begin(roads), std::end(roads));
    for (const Road& road : named) compare(road, rounds, wanted);
}
