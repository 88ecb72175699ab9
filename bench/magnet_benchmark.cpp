// How long the viewer waits for a torrent: from the start of the real program with a magnet link to the first
// frame, and from a seek into missing pieces to its frame. One seeder on 127.0.0.1, named by an HTTP tracker;
// it runs in a network of its own. http_benchmark measures the stream server beside nginx.
//
//     magnet_benchmark                              one player; our seeder at 2 and at 20 MB/s
//     magnet_benchmark ours|libtorrent PLAYERS      so many players share this seeder at 100 KB/s
#include <fmt/core.h>

#include <thread>

#include "bench/measure.h"
#include "platform/clock.h"
#include "tests/app/player.h"
#include "tests/support/eventually.h"
#include "tests/support/film.h"
#include "tests/support/mpv_remote.h"
#include "tests/support/network_namespace.h"
#include "tests/support/swarm.h"
#include "tests/support/torrent_clients.h"
#include "tests/support/virtual_display.h"

using namespace qv;

namespace {

// Each reports how many seconds it waited.
class Viewer {
public:
    Viewer() {
        player_.environment.push_back({"QVUI_MPV_EXTRA", "ao=null;input-ipc-server=" + socket_.native()});
    }

    double open(const std::string& link) {
        const auto start = platform::Clock::now();
        running_ = platform::start_program(player_.command({link})).value();
        mpv_.emplace(socket_, timeout);
        wait_for_first_frame();
        return bench::seconds_since(start);
    }

    double seek(double time) {
        const auto start = platform::Clock::now();
        mpv_->command({"seek", time, "absolute+keyframes"});
        mpv_->wait_for("seek", timeout);
        mpv_->wait_for("playback-restart", timeout);
        return bench::seconds_since(start);
    }

private:
    static constexpr std::chrono::minutes timeout{5};

    void wait_for_first_frame() {
        const auto is_shown = [&] {
            return mpv_->command({"expand-text", "${seeking:yes}"}) == Json("no") &&
                   mpv_->property("time-pos").as_f64() >= 0;
        };
        if (!test::eventually(is_shown, timeout)) throw std::runtime_error("no frame came");
    }

    test::Player player_;
    const std::filesystem::path socket_ = player_.folder / "socket";
    std::optional<platform::Started> running_;
    std::optional<test::MpvRemote> mpv_;
};

void measure_fast_seeders(const std::filesystem::path& folder) {
    test::make_film(folder / "film.mkv", "1200");
    test::TestTorrentSpec film = test::files_of(folder, {"film.mkv"});
    film.piece_length = 256 * 1024;
    for (const std::uint32_t rate : {2'000'000, 20'000'000}) {
        const test::Swarm swarm(film, rate);
        Viewer viewer;
        fmt::print("seeder at {} MB/s ({:.2f} s a piece): first frame {:.2f} s, seeks", rate / 1'000'000,
                   static_cast<double>(film.piece_length) / rate, viewer.open(swarm.link));
        for (const double time : {1000.0, 700.0, 400.0}) fmt::print(" {:.2f}", viewer.seek(time));
        fmt::print(" s\n");
    }
}

// The players start two seconds apart, and all stay until the last has its frames.
void watch_together(const std::string& link, int players) {
    std::vector<Viewer> viewers(static_cast<std::size_t>(players));
    std::vector<std::jthread> threads;
    for (Viewer& viewer : viewers) {
        threads.emplace_back([&viewer, &link, number = threads.size() + 1] {
            const double first_frame = viewer.open(link);
            fmt::print("player {}: first frame {:.1f} s, seek {:.1f} s\n", number, first_frame,
                       viewer.seek(200));
        });
        std::this_thread::sleep_for(std::chrono::seconds(2));
    }
}

// The film has its index at the end, so the first seek waits for two places in turn.
void measure_slow_seeder(const std::filesystem::path& folder, std::string_view seeder, int players) {
    constexpr std::uint32_t rate = 100'000;
    test::make_h264_film(folder / "film.mkv", "300");
    test::TestTorrentSpec film = test::files_of(folder, {"film.mkv"});
    fmt::print("{} KB in pieces of {} KiB from {} at {} KB/s\n", film.content.size() / 1000,
               film.piece_length / 1024, seeder, rate / 1000);
    if (seeder == "ours") {
        const test::Swarm swarm(film, rate);
        watch_together(swarm.link, players);
        return;
    }
    const test::Tracker tracker;
    film.trackers.push_back(tracker.http_url());
    const test::TestTorrent torrent(film);
    torrent.write_files(folder / "seed" / film.name);
    platform::create_file(folder / "film.torrent", torrent.torrent_bytes).value();
    const auto libtorrent = test::start_libtorrent(
        test::libtorrent_command(JsonObject{{"address", "127.0.0.1"},
                                            {"port", 7001},
                                            {"folder", (folder / "seed").native()},
                                            {"source", (folder / "film.torrent").native()},
                                            {"upload_limit", rate}}));
    tracker.add_peer(torrent.info->info_hash.hex(), {IpAddress::loopback_v4(), 7001});
    watch_together(torrent.magnet_link_with_trackers(), players);
}

}  // namespace

int main(int count, char** values) {
    const std::vector<std::string> arguments(values + 1, values + count);
    if (!test::in_own_network()) {
        const auto rerun = test::with_own_network({.program = platform::program_path().value(),
                                                   .arguments = arguments,
                                                   .output = platform::Stream::same,
                                                   .errors = platform::Stream::same});
        return platform::start_program(rerun).value().process.wait();
    }
    const test::VirtualDisplay display;
    const test::TemporaryFolder folder;
    if (arguments.empty()) {
        measure_fast_seeders(folder.path());
    } else {
        measure_slow_seeder(folder.path(), arguments.at(0), std::stoi(arguments.at(1)));
    }
}
