// The torrent engine, in a network namespace of its own:
//
//     download   1 GiB in pieces of 1 MiB from two libtorrent seeders, next to libtorrent as the downloader
//     check      the check of that gigabyte, next to sha1sum
//     peers      the memory that 200 connected peers cost
//     watch      seeks in a film of 40 Mbit/s that four seeders give at 60 Mbit/s together
//     seek       seeks in a torrent with pieces of 4 MiB that twelve seeders give at 5 Mbit/s each
//
// `torrent_benchmark [NAME]` runs one of them, or all. It needs 3 GiB of memory and 2 GiB in the temporary
// folder.
#include <fmt/core.h>

#include <algorithm>
#include <cstdio>
#include <sstream>
#include <thread>

#include "base/text.h"
#include "bench/measure.h"
#include "tests/support/engine_session.h"
#include "tests/support/process_status.h"
#include "tests/support/torrent_clients.h"

namespace {

using namespace qv;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using test::await_or_throw;

constexpr std::uint32_t mib = 1 << 20;
constexpr std::size_t many_peers = 200;
constexpr int rounds = 3;

// The downloader's part, with the same two lines of output as libtorrent's.
[[noreturn]] void download(const std::vector<std::string>& arguments) {
    const std::string file = platform::read_file(arguments.at(0)).value();
    engine::TorrentAddOptions options{.live_peer_limit = many_peers};
    for (const std::string& peer : arguments | std::views::drop(2)) {
        options.initial_peers.push_back(Endpoint::parse(peer).value());
    }
    const auto session = test::start_session(arguments.at(1));
    std::puts("ready");
    std::fflush(stdout);
    const auto torrent = test::add_torrent(*session, Bytes(file.begin(), file.end()), options);
    net::block_on(torrent->wait_until_completed()).value();
    std::puts("complete");
    std::fflush(stdout);
    for (;;) ::pause();
}

using Session = std::shared_ptr<engine::EngineSession>;

Session start_seeder(const test::TestTorrent& torrent, const std::filesystem::path& folder,
                     const engine::EngineSessionOptions& options) {
    auto session = test::start_session(folder, options);
    await_or_throw(test::add_torrent(*session, torrent.torrent_bytes, {.allow_overwrite = true})
                       ->wait_until_completed());
    return session;
}

std::vector<Session> start_limited_seeders(const test::TestTorrent& torrent,
                                           const std::filesystem::path& folder, std::size_t count,
                                           std::uint32_t bytes_per_second) {
    auto options = test::loopback_options();
    options.upload_limit = bytes_per_second;
    std::vector<Session> seeders;
    while (seeders.size() < count) seeders.push_back(start_seeder(torrent, folder, options));
    return seeders;
}

engine::TorrentAddOptions dialling(const std::vector<Session>& seeders) {
    engine::TorrentAddOptions options;
    for (const Session& seeder : seeders) options.initial_peers.push_back(seeder->listen_address().value());
    return options;
}

class Benchmark {
public:
    Benchmark() {
        torrent_.write_files(folder_ / "seed");
        platform::create_file(torrent_file_, torrent_.torrent_bytes).value();
    }

    void download() const {
        const std::vector<std::string> peers{"127.0.0.2:7001", "127.0.0.3:7002"};
        std::vector<platform::Process> seeders;
        for (const std::string& peer : peers) {
            const Endpoint address = Endpoint::parse(peer).value();
            JsonObject config = libtorrent_config(address, folder_ / "seed");
            config.append("seed_mode", true);
            config.append("high_performance", true);
            seeders.push_back(test::start_libtorrent(test::libtorrent_command(config)));
        }
        JsonObject theirs = libtorrent_config({IpAddress::loopback_v4(), 7000}, download_folder_);
        theirs.append("report_completion", true);
        theirs.append("peers", JsonArray(peers.begin(), peers.end()));

        measure("warming the seeders", our_downloader(peers));
        for (int round = 0; round < rounds; ++round) {
            measure("download, ours", our_downloader(peers));
            measure("download, libtorrent", test::libtorrent_command(theirs));
        }
    }

    void check() const {
        for (int round = 0; round < rounds; ++round) {
            const auto session = test::start_session(folder_ / "seed");
            auto start = Clock::now();
            await_or_throw(test::add_torrent(*session, torrent_.torrent_bytes, {.allow_overwrite = true})
                               ->wait_until_completed());
            const double ours = bench::seconds_since(start);
            start = Clock::now();
            platform::run_program({.program = "/usr/bin/sha1sum", .arguments = {folder_ / "seed/film.mkv"}})
                .value();
            fmt::print("check: ours {:.2f} s, sha1sum {:.2f} s\n", ours, bench::seconds_since(start));
        }
    }

    // One seeder is dialled at 200 of its loopback addresses.
    void peers() const {
        auto options = test::loopback_options();
        options.listen->listen_address = {IpAddress::any_v4()};
        options.default_peer_limit = many_peers;
        const auto seeder = start_seeder(torrent_, folder_ / "seed", options);
        std::vector<std::string> peers;
        while (peers.size() < many_peers) {
            peers.push_back(fmt::format("127.0.1.{}:{}", peers.size() + 1, seeder->listen_address()->port));
        }
        measure("200 peers, ours", our_downloader(peers));
        fmt::print("  the seeder saw {} of them\n",
                   seeder->torrents().at(0)->torrent_stats_snapshot().live->peer_counts.seen);
    }

    void watch() const {
        constexpr double film_rate = 40e6 / 8;
        constexpr int seeder_count = 4;
        const auto seeders =
            start_limited_seeders(torrent_, folder_ / "seed", seeder_count, 60'000'000 / 8 / seeder_count);
        const test::TemporaryFolder folder;
        const auto session = test::start_session(folder.path());
        const auto torrent = test::add_torrent(*session, torrent_.torrent_bytes, dialling(seeders));
        await_or_throw(torrent->wait_until_initialized());
        auto stream = await_or_throw(torrent->open_torrent_file_stream(0));

        for (const std::int64_t position : {500 * mib, 100 * mib, 800 * mib}) {
            stream.seek(position).value();
            const auto sought = Clock::now();
            await_or_throw(stream.read(1));
            const double first_byte = bench::seconds_since(sought);

            // How much a player must buffer after the first byte, so as never to run dry.
            const auto playing = Clock::now();
            double lateness = 0;
            for (double played = 0; played < 15;) {
                played += static_cast<double>(await_or_throw(stream.read(256 * 1024)).size()) / film_rate;
                lateness = std::max(lateness, bench::seconds_since(playing) - played);
                std::this_thread::sleep_until(playing + std::chrono::duration<double>(played));
            }
            fmt::print("watch: first byte {:.2f} s after the seek, then at most {:.2f} s behind the film\n",
                       first_byte, lateness);
        }
    }

    static void seek() {
        constexpr int seeder_count = 12;
        const test::TestTorrent film({.length = 512 * mib, .piece_length = 4 * mib});
        const test::TemporaryFolder folder;
        film.write_files(folder / "seed");
        const auto seeders = start_limited_seeders(film, folder / "seed", seeder_count, 5'000'000 / 8);
        const auto session = test::start_session(folder / "download");
        const auto torrent = test::add_torrent(*session, film.torrent_bytes, dialling(seeders));
        await_or_throw(torrent->wait_until_initialized());
        auto stream = await_or_throw(torrent->open_torrent_file_stream(0));

        for (const std::int64_t position : {400 * mib, 300 * mib, 200 * mib, 100 * mib}) {
            std::this_thread::sleep_for(3s);
            stream.seek(position).value();
            const auto sought = Clock::now();
            await_or_throw(stream.read(1));
            fmt::print("seek: first byte after {:.2f} s\n", bench::seconds_since(sought));
        }
    }

private:
    JsonObject libtorrent_config(const Endpoint& address, const std::filesystem::path& folder) const {
        return {{"address", address.address.text()},
                {"port", address.port},
                {"folder", folder.native()},
                {"source", torrent_file_.native()},
                {"settings", JsonObject{{"enable_incoming_utp", false}, {"enable_outgoing_utp", false}}}};
    }

    platform::Command our_downloader(std::vector<std::string> peers) const {
        peers.insert(peers.begin(), {"--downloader", torrent_file_, download_folder_});
        return {.program = platform::program_path().value(),
                .arguments = std::move(peers),
                .output = platform::Stream::pipe,
                .errors = platform::Stream::same};
    }

    void measure(const char* name, const platform::Command& downloader) const {
        auto [process, input, output, errors] = platform::start_program(downloader).value();
        if (output.next_line() != "ready") throw std::runtime_error("the downloader did not start");
        const auto start = Clock::now();
        const test::ProcessStatus status(process.id());
        const auto processor_before = status.processor_time();
        if (output.next_line() != "complete") throw std::runtime_error("the download failed");
        fmt::print("{:22} {:5.2f} s, {:5.2f} s of processor time, {:4.0f} MB\n", name,
                   bench::seconds_since(start), (status.processor_time() - processor_before).count() / 1000,
                   status.peak_megabytes());
        process.kill();
        process.wait();
        if (!test::has_all_files(torrent_, download_folder_))
            throw std::runtime_error("the download is damaged");
        platform::remove_tree(download_folder_).value();
    }

    const test::TemporaryFolder folder_;
    const test::TestTorrent torrent_{{.name = "film.mkv", .length = 1024 * mib, .piece_length = mib}};
    const std::filesystem::path torrent_file_ = folder_ / "film.torrent";
    const std::filesystem::path download_folder_ = folder_ / "download";
};

}  // namespace

int main(int count, char** values) {
    std::vector<std::string> arguments(values + 1, values + count);
    const std::string chosen = arguments.empty() ? "" : arguments.front();
    if (chosen == "--downloader") download({arguments.begin() + 1, arguments.end()});
    if (!test::in_own_network()) {
        const auto again = test::with_own_network({.program = platform::program_path().value(),
                                                   .arguments = std::move(arguments),
                                                   .output = platform::Stream::same,
                                                   .errors = platform::Stream::same});
        return platform::start_program(again).value().process.wait();
    }
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    const Benchmark benchmark;
    if (is_one_of(chosen, "", "download")) benchmark.download();
    if (is_one_of(chosen, "", "check")) benchmark.check();
    if (is_one_of(chosen, "", "peers")) benchmark.peers();
    if (is_one_of(chosen, "", "watch")) benchmark.watch();
    if (is_one_of(chosen, "", "seek")) Benchmark::seek();
}
