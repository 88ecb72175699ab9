// Posters, thumbnails and fingerprints of one film, beside ffmpegthumbnailer, ffmpeg and fpcalc.
//
//     media_benchmark [FILM]
//
// Without a film it makes one: 20 minutes of 1080p24 H.264 at 6 Mbit/s with a keyframe every 2 s, 900 MB.
#include <fmt/format.h>
#include <sys/resource.h>

#include <algorithm>
#include <functional>
#include <thread>

#include "base/json.h"
#include "bench/measure.h"
#include "platform/program.h"
#include "src/media/intro/audio_fingerprint.h"
#include "src/media/services/media_services.h"
#include "tests/support/episode.h"
#include "tests/support/virtual_display.h"

namespace {

using namespace qv;
using namespace qv::media;
using namespace std::chrono_literals;
namespace fs = std::filesystem;

constexpr int rounds = 5;

// Of this process and its ended children.
double processor_seconds(const std::function<void()>& work) {
    const auto used = [] {
        double seconds = 0;
        for (const auto who : {RUSAGE_SELF, RUSAGE_CHILDREN}) {
            rusage usage{};
            ::getrusage(who, &usage);
            for (const timeval& time : {usage.ru_utime, usage.ru_stime}) {
                seconds += static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6;
            }
        }
        return seconds;
    };
    const double before = used();
    work();
    return used() - before;
}

// Takes turns, so that both meet the same load.
void compare(std::string_view what, const std::function<void()>& ours, std::string_view peer,
             const std::function<void()>& theirs) {
    std::vector<double> our_times;
    std::vector<double> their_times;
    for (int round = 0; round < rounds; ++round) {
        our_times.push_back(bench::wall_ms(ours));
        their_times.push_back(bench::wall_ms(theirs));
    }
    std::ranges::sort(our_times);
    std::ranges::sort(their_times);
    fmt::print("{}: {:.0f} ms, {} {:.0f} ms (medians of {})\n", what, our_times[rounds / 2], peer,
               their_times[rounds / 2], rounds);
}

std::string output_of(const std::string& program, std::vector<std::string> arguments) {
    const auto done =
        platform::run_program({.program = "/usr/bin/" + program, .arguments = std::move(arguments)}).value();
    if (done.exit_code != 0) throw std::runtime_error(program + ": " + done.errors);
    return done.output;
}

// Ten seconds are encoded, and repeated.
std::string make_film(const fs::path& folder) {
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=1920x1080:r=24:d=10,noise=alls=12:allf=t", "-c:v",
                      "libx264", "-preset", "veryfast", "-b:v", "6M", "-g", "48", "-sc_threshold", "0",
                      folder / "clip.mp4"});
    test::Episode(1, 10).write(folder / "clip.m4a", {"-ar", "48000", "-ac", "2"});
    test::run_ffmpeg({"-stream_loop", "119", "-i", folder / "clip.mp4", "-stream_loop", "119", "-i",
                      folder / "clip.m4a", "-c", "copy", "-t", "1199.9", folder / "film.mkv"});
    return folder / "film.mkv";
}

void measure_posters(MediaServices& media, const std::string& film, double duration) {
    int number = 0;
    compare(
        "poster, decoded and filed",
        [&] {
            media.poster_maker.capture_wide_poster({std::to_string(++number), film, duration / 2}, 960)
                .value();
        },
        "ffmpegthumbnailer",
        [&] {
            output_of("ffmpegthumbnailer",
                      {"-i", film, "-o", media.store.root() / "peer.jpg", "-s", "960", "-t", "50%"});
        });
}

void measure_storyboard(MediaServices& media, const std::string& film, double duration) {
    Storyboard& board = media.storyboard();
    const auto start = [&] { board.start(board.request(film), duration).value(); };
    const auto hover = [&](double share) {
        board.get_thumb_image(board.request(film), share * duration, Precision::grid).value();
    };
    for (const double share : {0.3, 0.6, 0.9}) {
        const double first = bench::wall_ms([&] {
            start();
            hover(share);
        });
        std::this_thread::sleep_for(300ms);
        fmt::print(
            "first thumbnail after the start: {:.0f} ms; another while the storyboard runs: {:.0f} ms\n",
            first, bench::wall_ms([&] { hover(share - 0.1); }));
        board.stop(film);
    }

    const double spacing = storyboard_spacing(duration);
    const double ours = processor_seconds([&] {
        start();
        while (board.cells_made() < storyboard_cell_count(duration, spacing))
            std::this_thread::sleep_for(100ms);
    });
    const double theirs = processor_seconds([&] {
        test::run_ffmpeg({"-skip_frame", "nokey", "-i", film, "-an", "-vf",
                          fmt::format("fps=1/{},scale=320:-2", spacing), media.store.root() / "peer-%d.jpg"});
    });
    fmt::print("storyboard of {} cells: {:.1f} s of processor time, ffmpeg -skip_frame nokey {:.1f} s\n",
               board.cells_made(), ours, theirs);
    fmt::print("a finished cell: {:.3f} ms\n", bench::wall_ms([&] { hover(0.5); }));
}

void measure_fingerprints(const std::string& film) {
    std::vector<std::uint32_t> ours;
    std::string theirs;
    compare(
        "fingerprint of the opening",
        [&] {
            auto input = open_media_input(film).value();
            ours = compute_audio_fingerprint(input, SoundWindow::opening).value().value().items;
        },
        "fpcalc",
        [&] {
            theirs = output_of("fpcalc", {"-raw", "-plain", "-length", "600", film});
        });
    const std::string text = fmt::format("{}", fmt::join(ours, ","));
    const std::size_t common = std::min(text.size(), theirs.size() - 1);
    fmt::print("their common items are {}\n",
               text.compare(0, common, theirs, 0, common) == 0 ? "equal" : "DIFFERENT");
}

// The real program plays for fifteen seconds, on a display in memory.
void measure_playback(const fs::path& folder, const std::string& film, double duration) {
    const test::VirtualDisplay display;
    const std::string script =
        fmt::format("const film = {}, duration = {};", write_json(film), duration) + R"(
        const mpv = native("mpv");
        const sleep = (ms) => new Promise((done) => setTimeout(done, ms));
        const dropped = () => mpv.getProperty("frame-drop-count", "int64");
        ui.place("video", { x: 0, y: 0, width: 1280, height: 720 });
        mpv.init([["ao", "null"]], []);
        mpv.command("loadfile", [film]);
        await sleep(2000);
        const before = dropped();
        await mpv.thumbStart(film, duration);
        await sleep(15000);
        console.log(dropped() - before);
        ui.close();
    )";
    platform::replace_file(folder / "interface.js", script).value();
    for (const bool storyboard : {false, true}) {
        const auto done =
            platform::run_program({.program = platform::program_path()->parent_path() / "quorvane2",
                                   .environment = {{"QVUI_DATA_DIR", (folder / "data").native()},
                                                   {"QVUI_PAYLOAD", (folder / "interface.js").native()},
                                                   {"QVUI_NO_THUMBS", storyboard ? "0" : "1"}}})
                .value();
        fmt::print("frames dropped {} a storyboard: {}", storyboard ? "beside" : "without",
                   done.exit_code == 0 ? done.output : done.errors);
    }
}

}  // namespace

int main(int count, char** arguments) {
    const fs::path folder =
        fs::temp_directory_path() / fmt::format("qv-media-benchmark-{}", platform::process_id());
    fs::create_directories(folder);
    const std::string film = count > 1 ? arguments[1] : make_film(folder);
    fmt::print("loading FFmpeg, which every run of a peer includes: {:.0f} ms\n",
               bench::wall_ms([] { init_media_libraries().value(); }));
    const double duration = open_media_input(film).value().duration();
    {
        MediaServices media(folder);
        measure_posters(media, film, duration);
        measure_storyboard(media, film, duration);
        measure_fingerprints(film);
    }
    measure_playback(folder, film, duration);
    fs::remove_all(folder);
}
