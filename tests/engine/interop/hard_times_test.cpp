// Whole sessions when things go wrong: a kill at any moment, a full disk, peers that lie or stall.
#include <gmock/gmock.h>

#include "base/big_endian.h"
#include "engine/torrent/wire/handshake.h"
#include "net/tcp.h"
#include "platform/random.h"
#include "tests/support/engine_session.h"
#include "tests/support/eventually.h"
#include "tests/support/full_disk.h"
#include "tests/support/results.h"
#include "tests/support/second_process.h"
#include "tests/support/tracker.h"

namespace qv::engine {
namespace {

using namespace std::chrono_literals;
using test::add_torrent;
using test::await_or_throw;
using test::Seeder;
using test::start_session;
using test::TestTorrent;

TestTorrent make_torrent(std::vector<std::string> trackers = {}) {
    return TestTorrent({.name = "show",
                        .files = {{"a.mkv", 2'500'001}, {"b.mkv", 1'500'000}},
                        .piece_length = 65536,
                        .trackers = std::move(trackers)});
}

EngineSessionOptions stored_options(const std::filesystem::path& folder) {
    auto options = test::loopback_options();
    options.persistence = PersistenceSettings{folder / ".session"};
    options.fastresume = true;
    return options;
}

// Returns how many there are.
std::uint32_t expect_had_pieces_are_good(const TestTorrent& torrent, const TorrentHandle& handle,
                                         const std::filesystem::path& folder) {
    std::string on_disk;
    for (const TorrentFile& file : torrent.info->files)
        on_disk += platform::read_file(folder / file.relative_path).value();
    const Lengths& lengths = torrent.info->lengths;
    const Bitfield had = handle.torrent_have_bitfield().value();
    for (std::uint32_t piece = 0; piece < lengths.total_pieces(); ++piece) {
        if (!had.test(piece)) continue;
        EXPECT_EQ(sha1(on_disk.substr(lengths.piece_offset(piece), lengths.piece_length(piece))),
                  torrent.info->piece_hashes[piece]);
    }
    return static_cast<std::uint32_t>(had.count(0, lengths.total_pieces()));
}

// Keeps pausing and resuming while it downloads, which rewrites "session.json" and the bitfield, so that a
// kill may hit any of the three.
[[noreturn]] void download_until_killed(const TestTorrent& torrent) {
    const std::filesystem::path folder = platform::environment_text("QV_TEST_FOLDER").value();
    auto options = stored_options(folder);
    test::say("starting");
    const auto session = start_session(folder, options);
    const auto download = add_torrent(*session, torrent.torrent_bytes, {.allow_overwrite = true});
    for (auto pause_after = 2ms;;) {
        if (download->is_paused()) await_or_throw(session->unpause_torrent(download));
        std::this_thread::sleep_for(pause_after *= 2);
        await_or_throw(session->pause_torrent(download));
    }
}

TEST(HardTimes, AfterAKillEveryPieceThatCountsAsGoodIsGood) {
    if (test::played_part() == "downloader") {
        download_until_killed(make_torrent({platform::environment_text("QV_TEST_TRACKER").value()}));
    }
    const auto torrent = make_torrent();
    const test::TemporaryFolder folder;
    auto slow = test::loopback_options();
    slow.upload_limit = 1'000'000;
    const Seeder seeder(torrent, slow);
    const test::Tracker tracker;
    tracker.add_peer(torrent.info->info_hash.hex(), seeder.address());

    auto offline = stored_options(folder.path());
    offline.disable_trackers = true;
    std::uint32_t good_pieces = 0;
    for (std::uint32_t kill = 1; kill <= 12 || good_pieces == 0; ++kill) {
        test::SecondProcess downloader("downloader", {{"QV_TEST_FOLDER", folder.path().native()},
                                                      {"QV_TEST_TRACKER", tracker.udp_url()}});
        ASSERT_EQ(downloader.heard(), "starting");
        std::this_thread::sleep_for(1us * (platform::random_number<std::uint32_t>() % (20'000 * kill)));
        downloader.process().kill();
        ASSERT_EQ(downloader.process().wait(), 128 + SIGKILL);

        const auto session = start_session(folder.path(), offline);
        if (const auto restored = session->get_torrent(torrent.info->info_hash)) {
            await_or_throw(restored->wait_until_initialized());
            good_pieces = expect_had_pieces_are_good(torrent, *restored, folder / "show");
        } else {
            ASSERT_EQ(good_pieces, 0U) << "the torrent has left the store";
        }
    }
    const Seeder fast(torrent);
    tracker.add_peer(torrent.info->info_hash.hex(), fast.address());
    const auto session = start_session(folder.path(), stored_options(folder.path()));
    const auto download = session->get_torrent(torrent.info->info_hash);
    if (download->is_paused()) await_or_throw(session->unpause_torrent(download));
    ASSERT_OK(test::wait_until_completed(*download));
    EXPECT_TRUE(has_all_files(torrent, folder / "show"));
}

TEST(HardTimes, AFullDiskStopsTheTorrentAndItsReaderUntilThereIsSpace) {
    const auto torrent = make_torrent();
    const Seeder seeder(torrent);
    const test::TemporaryFolder folder;
    const auto session = start_session(folder.path(), stored_options(folder.path()));
    const auto download = add_torrent(*session, torrent.torrent_bytes,
                                      {.start_paused = true, .initial_peers = {seeder.address()}});
    await_or_throw(download->wait_until_initialized());
    auto stream = await_or_throw(download->open_torrent_file_stream(1));
    {
        const test::FullDisk full;
        await_or_throw(session->unpause_torrent(download));
        EXPECT_THAT(
            test::failure_of(net::block_on(net::with_timeout(test::transfer_timeout, stream.read(1)))),
            testing::Not(testing::AnyOf("(no failure)", "timed out")));
        EXPECT_THAT(download->torrent_stats_snapshot().error.value_or(""),
                    testing::HasSubstr("File too large"));
    }
    await_or_throw(session->unpause_torrent(download));
    ASSERT_OK(test::wait_until_completed(*download));
    EXPECT_TRUE(has_all_files(torrent, folder / "show"));
}

enum class Conduct { lies, stalls };

// Claims to have everything. Then it answers each request with zeros, or with nothing but keep-alives.
net::Task<Result<>> misbehave(net::TcpStream stream, std::shared_ptr<const InfoDictionary> info,
                              Conduct conduct) {
    constexpr std::uint8_t unchoke = 1, bitfield = 5, request = 6, piece = 7;
    const auto message = [](std::uint8_t id, ByteView payload, std::uint32_t zeros = 0) {
        Bytes bytes;
        append_big_endian<std::uint32_t>(bytes, static_cast<std::uint32_t>(1 + payload.size() + zeros));
        bytes.push_back(id);
        bytes.insert(bytes.end(), payload.begin(), payload.end());
        bytes.resize(bytes.size() + zeros);
        return bytes;
    };
    Bytes buffer(Handshake::size);
    QV_CO_TRY(co_await net::read_exactly(stream, buffer));
    const auto handshake = Handshake::ours(info->info_hash, generate_client_id()).encode();
    QV_CO_TRY(co_await stream.write(handshake));
    Bitfield everything(info->lengths.total_pieces());
    everything.fill(0, info->lengths.total_pieces(), true);
    QV_CO_TRY(co_await stream.write(message(bitfield, everything.bytes()), message(unchoke, ByteView())));

    buffer.assign(4, 0);
    while (conduct == Conduct::stalls) {
        QV_CO_TRY(co_await stream.write(buffer));
        co_await net::sleep_for(1s);
    }
    for (;;) {
        buffer.resize(4);
        QV_CO_TRY(co_await net::read_exactly(stream, buffer));
        buffer.resize(read_big_endian<std::uint32_t>(buffer));
        QV_CO_TRY(co_await net::read_exactly(stream, buffer));
        if (buffer.empty() || buffer[0] != request) continue;
        const ByteView asked = ByteView(buffer).subspan(1);
        QV_CO_TRY(co_await stream.write(
            message(piece, asked.first(8), read_big_endian<std::uint32_t>(asked.last(4)))));
    }
}

net::Task<> serve_badly(net::TcpListener listener, std::shared_ptr<const InfoDictionary> info,
                        Conduct conduct) {
    while (auto stream = co_await listener.accept()) {
        // It always ends with the other side's leaving.
        static_cast<void>(co_await misbehave(*std::move(stream), info, conduct));
    }
}

TEST(HardTimes, PeersThatLieOrStallDoNotStopTheDownload) {
    const auto torrent = make_torrent();
    const test::TemporaryFolder folder;
    const test::Tracker tracker;
    TorrentAddOptions options{.extra_trackers = {tracker.udp_url()}, .announce_interval = 20ms};
    std::vector<net::AbortOnDrop> bad_peers;
    for (const Conduct conduct : {Conduct::lies, Conduct::stalls}) {
        auto listener = net::TcpListener::bind({IpAddress::loopback_v4()}).value();
        options.initial_peers.push_back(listener.local());
        bad_peers.emplace_back(net::spawn(serve_badly(std::move(listener), torrent.info, conduct)));
    }
    const auto session = start_session(folder.path());
    const auto download = add_torrent(*session, torrent.torrent_bytes, options);
    ASSERT_TRUE(test::eventually([&] { return session->stats().fetched_bytes > 0; }));

    const Seeder seeder(torrent);
    tracker.add_peer(torrent.info->info_hash.hex(), seeder.address());
    ASSERT_OK(test::wait_until_completed(*download));
    EXPECT_TRUE(has_all_files(torrent, folder / "show"));
}

}  // namespace
}  // namespace qv::engine
