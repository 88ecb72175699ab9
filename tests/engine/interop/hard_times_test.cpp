// Whole sessions when things go wrong: a kill at any moment, a full disk, peers that lie or stall.
#include <gmock/gmock.h>
#include <sys/mount.h>

#include "base/big_endian.h"
#include "engine/torrent/wire/handshake.h"
#include "net/tcp.h"
#include "platform/random.h"
#include "tests/support/engine_session.h"
#include "tests/support/eventually.h"
#include "tests/support/network_namespace.h"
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
    constexpr std::uint32_t min_kills = 12;
    std::chrono::microseconds max_lifetime{};
    for (std::uint32_t kill = 1; kill <= min_kills || good_pieces == 0; ++kill) {
        // Doubled on a machine so slow that no piece has arrived yet.
        max_lifetime += kill <= min_kills ? 20ms : max_lifetime;
        test::SecondProcess downloader("downloader", {{"QV_TEST_FOLDER", folder.path().native()},
                                                      {"QV_TEST_TRACKER", tracker.udp_url()}});
        ASSERT_EQ(downloader.heard(), "starting");
        std::this_thread::sleep_for(1us * platform::random_number<std::uint32_t>() % max_lifetime);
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

// A file system of its own over a folder, in the test's mount namespace.
class SmallDisk {
public:
    SmallDisk(std::filesystem::path folder, const std::string& size) : folder_(std::move(folder)) {
        mount(0, size);
    }
    ~SmallDisk() { ::umount2(folder_.c_str(), MNT_DETACH); }
    void resize(const std::string& size) const { mount(MS_REMOUNT, size); }

private:
    void mount(unsigned long flags, const std::string& size) const {
        if (::mount("tmpfs", folder_.c_str(), "tmpfs", flags, ("size=" + size).c_str()) != 0) {
            throw std::system_error(errno, std::system_category(), "mount");
        }
    }
    std::filesystem::path folder_;
};

TEST(HardTimes, AFullDiskStopsTheTorrentAndItsReaderUntilThereIsSpace) {
    RUN_IN_OWN_NETWORK();
    const auto torrent = make_torrent();
    const Seeder seeder(torrent);
    const test::TemporaryFolder folder;
    const SmallDisk disk(folder.path(), "1m");  // for the store, too
    const auto session = start_session(folder.path(), stored_options(folder.path()));
    const auto download = add_torrent(*session, torrent.torrent_bytes,
                                      {.start_paused = true, .initial_peers = {seeder.address()}});
    await_or_throw(download->wait_until_initialized());
    auto stream = await_or_throw(download->open_torrent_file_stream(1));
    for (const char* attempt : {"while it downloads", "when it is started again"}) {
        await_or_throw(session->unpause_torrent(download));
        EXPECT_THAT(test::failure_of(test::wait_until_completed(*download)),
                    testing::HasSubstr("No space left on device"))
            << attempt;
        EXPECT_THAT(
            test::failure_of(net::block_on(net::with_timeout(test::transfer_timeout, stream.read(1)))),
            "no chunk tracker, torrent neither paused nor live");
    }
    disk.resize("16m");
    await_or_throw(session->unpause_torrent(download));
    ASSERT_OK(test::wait_until_completed(*download));
    EXPECT_TRUE(has_all_files(torrent, folder / "show"));
    EXPECT_LT(download->torrent_stats_snapshot().live->verified_bytes, torrent.content.size())
        << "what had arrived is kept";
}

// Reads at random places until the torrent is deleted. Returns how many reads were right.
std::size_t seek_and_read(const TestTorrent& torrent, TorrentFileStream stream) {
    for (std::size_t reads = 0;;) {
        const auto position = platform::random_number<std::uint32_t>() % stream.length();
        stream.seek(static_cast<std::int64_t>(position)).value();
        const auto bytes = net::block_on(net::with_timeout(2ms, stream.read(50'000)));
        if (bytes) {
            EXPECT_TRUE(
                std::ranges::equal(*bytes, ByteView(torrent.content).subspan(position, bytes->size())));
            ++reads;
        } else if (bytes.error().kind() != ErrorKind::timed_out) {
            EXPECT_THAT(bytes.error().message(), testing::AnyOf(testing::EndsWith("neither paused nor live"),
                                                                testing::EndsWith("invalid state: error")));
            return reads;
        }
    }
}

TEST(HardTimes, ReadersGetRightBytesThroughAStormOfPausesAndDeletions) {
    const auto torrent = make_torrent();
    const Seeder seeders[] = {Seeder(torrent), Seeder(torrent)};
    const test::TemporaryFolder folder;
    const auto session = start_session(folder.path(), stored_options(folder.path()));
    std::size_t reads = 0;
    for (int round = 0; round < 4 || reads == 0; ++round) {
        const auto download = add_torrent(*session, torrent.torrent_bytes,
                                          {.initial_peers = {seeders[0].address(), seeders[1].address()}});
        await_or_throw(download->wait_until_initialized());
        std::vector<std::future<std::size_t>> readers;
        while (readers.size() < 3) {
            readers.push_back(std::async(std::launch::async, seek_and_read, std::cref(torrent),
                                         await_or_throw(download->open_torrent_file_stream(0))));
        }
        for (int pause = 0; pause < 20; ++pause) {
            std::this_thread::sleep_for(1us * (platform::random_number<std::uint32_t>() % 4000));
            EXPECT_OK(download->pause_torrent());
            EXPECT_OK(net::block_on(session->unpause_torrent(download)));
        }
        if (round % 2 == 1) {
            EXPECT_OK(test::wait_until_completed(*download));
            EXPECT_TRUE(has_all_files(torrent, folder / "show"));
        }
        await_or_throw(session->delete_torrent(download->id(), DeleteFiles::yes));
        for (auto& reader : readers) reads += reader.get();
        EXPECT_FALSE(platform::path_exists(folder / "show/a.mkv"));
    }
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
