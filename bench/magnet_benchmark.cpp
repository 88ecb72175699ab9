// How long the viewer waits for a torrent: from the start of the real program with a magnet link to the first
// frame, and from a seek into missing pieces to its frame. One seeder on 127.0.0.1, named by an HTTP tracker;
// it runs in a network of its own. http_benchmark measures the stream server beside nginx.
#include <fmt/core.h>

#include "bench/measure.h"
#include "platform/clock.h"
#include "tests/app/player.h"
#include "tests/support/eventually.h"
#include "tests/support/film.h"
#include "tests/support/mpv_remote.h"
#include "tests/support/network_namespace.h"
#include "tests/support/swarm.h"
#include "tests/support/virtual_display.h"

using namespace qv;

namespace {

constexpr std::uint32_t piece_length = 256 * 1024;

void wait_for_frame(test::MpvRemote& mpv, double time) {
    const auto is_shown = [&] {
        return mpv.command({"expand-text", "${seeking:yes}"}) == Json("no") &&
               mpv.property("time-pos").as_f64() >= time - 1;
    };
    if (!test::eventually(is_shown)) throw std::runtime_error("no frame came");
}

void measure(const test::TestTorrentSpec& film, std::uint32_t bytes_per_second) {
    const test::Swarm swarm(film, bytes_per_second);
    test::Player player;
    const auto socket = player.folder / "socket";
    player.environment.push_back({"QVUI_MPV_EXTRA", "ao=null;input-ipc-server=" + socket.native()});

    auto start = platform::Clock::now();
    const auto running = platform::start_program(player.command({swarm.link})).value();
    test::MpvRemote mpv(socket);
    wait_for_frame(mpv, 0);
    fmt::print("seeder at {} MB/s ({:.2f} s a piece): first frame {:.2f} s, seeks",
               bytes_per_second / 1'000'000, double{piece_length} / bytes_per_second,
               bench::seconds_since(start));
    for (const double time : {1000.0, 700.0, 400.0}) {
        start = platform::Clock::now();
        mpv.command({"seek", time, "absolute+keyframes"});
        wait_for_frame(mpv, time);
        fmt::print(" {:.2f}", bench::seconds_since(start));
    }
    fmt::print(" s\n");
}

}  // namespace

int main() {
    if (!test::in_own_network()) {
        const auto rerun = test::with_own_network({.program = platform::program_path().value(),
                                                   .output = platform::Stream::same,
                                                   .errors = platform::Stream::same});
        return platform::start_program(rerun).value().process.wait();
    }
    const test::VirtualDisplay display;
    const test::TemporaryFolder folder;
    test::make_film(folder / "film.mkv", "1200");
    test::TestTorrentSpec film = test::files_of(folder.path(), {"film.mkv"});
    film.piece_length = piece_length;
    for (const std::uint32_t rate : {2'000'000, 20'000'000}) measure(film, rate);
}
