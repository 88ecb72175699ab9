// How long the viewer waits for the end of a log of 100 MB in which a plugin's film and a private one left
// their traces.
#include <fmt/core.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <string>

#include "platform/clock.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "src/home/logs/mpv_log.h"
#include "src/home/logs/shown_logs.h"
#include "src/media/private_media.h"

using namespace qv;

namespace {

template <class Work>
void measure(const char* what, Work work) {
    const auto begin = platform::Clock::now();
    const bool done = work();
    const std::chrono::duration<double, std::milli> took = platform::Clock::now() - begin;
    fmt::print("{:<44} {:6.0f} ms{}\n", what, took.count(), done ? "" : " and failed");
}

// Every 20th line has something to mask.
std::string large_log() {
    std::string log = "[   0.300][v][file] Opening /films/open.mkv\n";
    for (int line = 0; log.size() < 100'000'000; ++line) {
        log +=
            line % 20 == 0
                ? fmt::format("[{:8.3f}][v][ffmpeg] Opening 'https://films.example/part-{}.ts'\n",
                              line / 1000.0, line)
                : fmt::format("[{:8.3f}][d][cplayer] Run command: script-message-to osc, flags=64, args={}\n",
                              line / 1000.0, line);
    }
    return log;
}

}  // namespace

int main() {
    std::string folder = (std::filesystem::temp_directory_path() / "quorvane-log-XXXXXX").native();
    if (!::mkdtemp(folder.data())) return 1;
    platform::set_environment("QVUI_DATA_DIR", folder);
    media::set_private_media({.paths = {"/secret", "/home/viewer/Private", "/media/disk/Mine"}});
    home::set_privacy_rule(media::is_private_media);
    const auto logs = home::mpv_log_folder();
    const auto write = [&](const char* name, const std::string& text) {
        return platform::create_folders(logs) && platform::replace_file(logs / name, text);
    };
    if (!write("mpv.log", large_log())) return 1;
    home::note_mpv_log((logs / "mpv.log").native());

    measure("the end of a log of 100 MB", [] { return home::show_mpv_log().has_value(); });
    write("mpv.private-from", "0");
    measure("the same, with all of it to be masked", [] { return home::show_mpv_log().has_value(); });
    measure("the same once more", [] { return home::show_mpv_log().has_value(); });
    measure("the whole log for another program", [] { return home::log_to_open().has_value(); });
    measure("the end of playback", [&] { return home::mark_mpv_log_private(logs); });
    std::filesystem::remove_all(folder);
}
