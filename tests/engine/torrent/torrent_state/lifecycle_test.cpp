// The states of a torrent: its check, pauses and starts at awkward moments, errors, removal.
#include <future>

#include "tests/engine/torrent/torrent_state/torrent_fixture.h"
#include "tests/support/full_disk.h"

namespace qv::engine {
namespace {

using namespace std::chrono_literals;
using test::failure_of;
using testing::StartsWith;

constexpr std::uint32_t piece_count = 400;
constexpr std::uint64_t total_length = std::uint64_t{piece_count} * chunk_size;
const test::TestTorrentSpec film{.length = total_length, .piece_length = chunk_size};

class BitfieldInFile final : public BitfieldFactory {
public:
    explicit BitfieldInFile(std::filesystem::path path) : path_(std::move(path)) {}

    net::Task<Result<std::optional<HaveBitfield>>> load_bitfield(Id160 /*info_hash*/,
                                                                 net::Semaphore disk) override {
        if (!platform::path_exists(path_)) co_return std::nullopt;
        QV_CO_TRY(HaveBitfield have, co_await spawn_bitfield_flusher(path_, disk));
        co_return std::make_optional(std::move(have));
    }
    net::Task<Result<>> clear_bitfield(Id160 /*info_hash*/) override {
        co_return platform::remove_file(path_);
    }
    net::Task<Result<HaveBitfield>> store_initial_bitfield(Id160 /*info_hash*/, Bitfield bits,
                                                           net::Semaphore disk) override {
        QV_CO_TRY(platform::replace_file(path_, bits.bytes()));
        co_return co_await spawn_bitfield_flusher(path_, disk);
    }

private:
    std::filesystem::path path_;
};

class Lifecycle : public test::TorrentFixture {
protected:
    Lifecycle() {
        session->bitfield_factory = std::make_shared<BitfieldInFile>(bitv);
        *before_read = [this] {
            if (const auto found = at_read.find(++reads); found != at_read.end()) found->second();
            return Result<>();
        };
    }
    void store_full_bitfield() const { ASSERT_OK(platform::create_file(bitv, Bytes(piece_count / 8, 0xff))); }
    // As in an older copy of the file.
    static void make_hole(const std::filesystem::path& path, std::uint64_t begin) {
        std::filesystem::resize_file(path, begin);
        std::filesystem::resize_file(path, total_length);
    }
    std::uint64_t progress() const { return torrent->torrent_stats_snapshot().progress_bytes; }

    const std::filesystem::path bitv = folder / "have.bitv";
    std::uint32_t reads = 0;
    std::map<std::uint32_t, std::function<void()>> at_read;
};

TEST_F(Lifecycle, RefusesMovesThatMakeNoSense) {
    create(film);
    EXPECT_EQ(failure_of(torrent->update_only_files({0})), "can't update initializing torrent");
    EXPECT_EQ(failure_of(within(1s, torrent->open_torrent_file_stream(0))),
              "with_storage_and_file: invalid state: initializing");
    start();
    EXPECT_EQ(failure_of(torrent->start_torrent(std::nullopt, false)), "torrent is already live");
    EXPECT_EQ(failure_of(torrent->update_only_files({0, 1})), "only_files contains invalid value 1");
    EXPECT_EQ(failure_of(within(1s, torrent->open_torrent_file_stream(1))), "invalid file");
    ASSERT_OK(torrent->pause_torrent());
    EXPECT_EQ(failure_of(torrent->pause_torrent()), "torrent is already paused");
    ASSERT_OK(torrent->start_torrent(std::nullopt, true));
    EXPECT_EQ(torrent->state(), TorrentStateKind::paused);
    session->token.cancel();
    EXPECT_EQ(failure_of(torrent->start_torrent(std::nullopt, false)),
              "session is dead, cannot start torrent");
}

TEST_F(Lifecycle, TrustsAStoredBitfieldAfterASample) {
    const std::string with_zeros = std::string(total_length / 2, 'x') + std::string(total_length / 2, 0);
    for (const std::string& bytes : {std::string(), with_zeros}) {
        test::TestTorrentSpec spec = film;
        spec.content = bytes;
        create_with_data(spec);
        store_full_bitfield();
        if (!bytes.empty()) make_hole(folder / film.name, total_length / 2);
        reads = 0;
        start();
        EXPECT_EQ(progress(), total_length);
        EXPECT_LT(reads, piece_count / 4);
        ASSERT_OK(platform::remove_file(bitv));
    }
}

TEST_F(Lifecycle, ChecksEverythingWhenTheStoredBitfieldCannotBeRight) {
    const auto path = folder / film.name;
    const std::pair<std::function<void()>, std::uint64_t> damages[] = {
        {[&] { std::filesystem::resize_file(path, total_length - 1); }, total_length - chunk_size},
        {[&] { std::fstream(path, std::ios::in | std::ios::out) << "damage"; }, total_length - chunk_size},
        {[&] { std::filesystem::resize_file(bitv, piece_count / 8 - 1); }, total_length},
        {[&] { make_hole(path, total_length - 3 * chunk_size); }, total_length - 3 * chunk_size},
    };
    for (const auto& [damage, expected] : damages) {
        create_with_data(film);
        store_full_bitfield();
        damage();
        reads = 0;
        start();
        EXPECT_GE(reads, piece_count);
        EXPECT_EQ(progress(), expected);
        EXPECT_EQ(platform::read_file(bitv), ByteView(torrent->torrent_have_bitfield()->bytes()).text());
        ASSERT_OK(platform::remove_file(bitv));
    }
}

// After a crash, or when a film is back whose disk was away.
TEST_F(Lifecycle, FindsPiecesThatItsRecordLacks) {
    create_with_data(film);
    ASSERT_OK(platform::create_file(bitv, Bytes(piece_count / 8, 0)));
    make_hole(folder / film.name, total_length / 2);
    reads = 0;
    start();
    EXPECT_EQ(progress(), total_length / 2);
    EXPECT_EQ(reads, piece_count / 2);

    test::TestTorrentSpec other = film;
    other.seed = 2;
    test::TestTorrent(other).write_files(folder.path());
    ASSERT_OK(platform::replace_file(bitv, Bytes(piece_count / 8, 0)));
    create(film);
    reads = 0;
    start();
    EXPECT_EQ(progress(), 0U);
    EXPECT_LT(reads, 20U);
}

TEST_F(Lifecycle, StopsTheCheckAtAPauseAndBeginsAgainAtAStart) {
    create_with_data(film);
    at_read[10] = [&] { EXPECT_OK(torrent->pause_torrent()); };
    ASSERT_OK(torrent->start_torrent(std::nullopt, false));
    EXPECT_EQ(within(1min, torrent->wait_until_initialized()).error().kind(), ErrorKind::timed_out);
    EXPECT_TRUE(torrent->torrent_stats_snapshot().initializing_paused);
    EXPECT_EQ(progress(), 10 * chunk_size);

    start();
    EXPECT_EQ(reads, 10 + piece_count);
    EXPECT_EQ(torrent->state(), TorrentStateKind::live);
}

TEST_F(Lifecycle, ChecksAgainWhenAStartOvertakesThePause) {
    create_with_data(film);
    // The start comes after the check has given up, and before its task hears of that.
    session->disks.set_limits(1, 1);
    at_read[10] = [&] { EXPECT_OK(torrent->pause_torrent()); };
    const auto restart = [](TorrentHandle& handle, net::Semaphore disk) -> net::Task<Result<>> {
        while (!handle.is_paused()) co_await net::yield_now();
        while (!disk.try_acquire()) continue;
        co_return handle.start_torrent(std::nullopt, false);
    };
    ASSERT_OK(torrent->start_torrent(std::nullopt, false));
    ASSERT_OK(net::block_on(restart(*torrent, torrent->shared().disk_permits().jobs)));
    ASSERT_OK(within(1s, torrent->wait_until_completed()));
    EXPECT_EQ(torrent->state(), TorrentStateKind::live);
    EXPECT_EQ(reads, 10 + piece_count);
}

TEST_F(Lifecycle, StaysPausedWhenPausedDuringAQuickResume) {
    create_with_data(film);
    store_full_bitfield();
    at_read[1] = [&] { EXPECT_OK(torrent->pause_torrent()); };
    start();
    EXPECT_EQ(torrent->state(), TorrentStateKind::paused);
}

TEST_F(Lifecycle, GoesLiveWithItsPeersWhenResumedDuringAPausedStart) {
    create(film);
    ASSERT_OK(torrent->start_torrent(std::nullopt, true));
    start({test::peer_address});
    answer_as_seeder();
    EXPECT_TRUE(completes_within(5s));
    EXPECT_EQ(reads, 1 + piece_count) << "one check of the empty file, and each piece once";
}

TEST_F(Lifecycle, GoesLiveWithThePeersThatWereAddedDuringTheCheck) {
    create(film);
    at_read[1] = [&] {
        PeerSource peers(net::Queue<Endpoint>().receiver);
        peers.add_known(std::vector{test::peer_address});
        torrent->add_peers(std::move(peers));
    };
    start();
    answer_as_seeder();
    EXPECT_TRUE(completes_within(5s));
}

// Its own search asks the trackers of all links.
TEST_F(Lifecycle, AStartDuringTheCheckEndsAllFormerSearches) {
    create(film);
    net::Queue<Endpoint> added;
    net::Queue<Endpoint> started;
    at_read[1] = [&] {
        torrent->add_peers(PeerSource(std::move(added.receiver)));
        EXPECT_OK(torrent->start_torrent(PeerSource(std::move(started.receiver)), false));
    };
    start();
    EXPECT_TRUE(added.sender.is_closed());
    EXPECT_FALSE(started.sender.is_closed());
}

TEST_F(Lifecycle, KeepsItsPiecesOverAPause) {
    create(film);
    start();
    const auto first = connect_seeder({.stalls_after = 100});
    run_for(1s);
    ASSERT_OK(torrent->pause_torrent());
    run_for(1s);
    EXPECT_TRUE(first->disconnected);
    EXPECT_EQ(session->stats.peers.get(), PeerCounts());
    EXPECT_EQ(Bitfield::from_bytes(*platform::read_file(bitv)).count(0, piece_count), 100U);

    start();
    const auto second = connect_seeder();
    EXPECT_TRUE(completes_within(5s));
    EXPECT_EQ(second->requests.size(), piece_count - 100);
}

TEST_F(Lifecycle, SearchesAnewWithoutLosingPiecesOrReaders) {
    create(film);
    start({test::peer_address});
    const auto first = answer_as_seeder({.stalls_after = 100});
    run_for(1s);
    auto stream = within(1s, torrent->open_torrent_file_stream(0)).value();
    ASSERT_OK(stream.seek(-1, TorrentFileStream::SeekFrom::end));
    const auto reading = net::spawn(stream.read(1));
    // Another window that begins to read now must not resume the torrent.
    bool is_paused = true;
    *before_take = [&] { is_paused = torrent->is_paused(); };
    torrent->search_anew(std::nullopt, TorrentHandle::KnownPeers::keep);
    EXPECT_FALSE(is_paused);

    const auto second = answer_as_seeder();
    EXPECT_TRUE(completes_within(5s));
    EXPECT_EQ(second->requests.size(), piece_count - 100);
    EXPECT_OK(net::block_on(reading.result()).value());
}

TEST_F(Lifecycle, RecordsNoPieceThatCannotBeBroughtToTheDisk) {
    create(film);
    start();
    // Where the file can still be written, but no longer be found.
    const auto path = folder / "content.bin";
    ASSERT_OK(platform::remove_file(path));
    ASSERT_OK(platform::create_folders(path));
    connect_seeder();
    ASSERT_OK(within(5s, torrent->wait_until_completed()));
    run_for(1s);
    EXPECT_EQ(Bitfield::from_bytes(*platform::read_file(bitv)).count(0, piece_count), 0U);
}

// The runtime's workers ask the torrent all the time.
TEST_F(Lifecycle, AnswersWhileAPauseOrARemovalWaitsForTheDisk) {
    create(film);
    start();
    std::vector<std::future<TorrentStateKind>> answers;
    *before_take = [&] {
        answers.push_back(std::async(std::launch::async, [&] { return torrent->state(); }));
        EXPECT_EQ(answers.back().wait_for(20s), std::future_status::ready);
    };
    ASSERT_OK(torrent->pause_torrent());
    torrent->remove();
    ASSERT_EQ(answers.size(), 2U);
    EXPECT_EQ(answers[0].get(), TorrentStateKind::paused);
    EXPECT_EQ(answers[1].get(), TorrentStateKind::error);
}

TEST_F(Lifecycle, StopsWithAnErrorOnAFullDiskAndRecovers) {
    create(film);
    start();
    auto stream = within(1s, torrent->open_torrent_file_stream(0)).value();
    {
        const test::FullDisk full;
        const auto seeders = {connect_seeder(), connect_seeder()};
        EXPECT_EQ(failure_of(within(1s, stream.read(100))),
                  "no chunk tracker, torrent neither paused nor live");
        run_for(1s);
        for (const auto& seeder : seeders) EXPECT_TRUE(seeder->disconnected);
    }
    const TorrentStatsSnapshot stats = torrent->torrent_stats_snapshot();
    EXPECT_EQ(stats.state, TorrentStateKind::error);
    EXPECT_THAT(stats.error.value(), StartsWith("error writing to file 0 (\"content.bin\"): File too large"));
    EXPECT_EQ(failure_of(within(1s, torrent->wait_until_initialized())), stats.error);
    EXPECT_EQ(failure_of(torrent->pause_torrent()), "can't pause torrent in error state");

    start();
    connect_seeder();
    EXPECT_EQ(within(1s, stream.read(100)), Bytes(content->content.begin(), content->content.begin() + 100));
    EXPECT_TRUE(completes_within(5s));
}

TEST_F(Lifecycle, FetchesAPieceAgainThatCouldNotBeReadBack) {
    create({.length = chunk_size});
    start();
    reads = 0;
    *before_read = [&]() -> Result<> { return ++reads == 1 ? fail("bad sector") : Result<>(); };
    connect_seeder();
    connect_seeder();
    EXPECT_TRUE(completes_within(1s));
    EXPECT_EQ(reads, 2U);
}

TEST_F(Lifecycle, LeavesTheStoredBitfieldAloneWhenRemovedDuringTheCheck) {
    create_with_data(film);
    at_read[piece_count] = [&] { torrent->remove(); };
    ASSERT_OK(torrent->start_torrent(std::nullopt, false));
    run_for(1s);
    EXPECT_FALSE(platform::path_exists(bitv));
    EXPECT_EQ(failure_of(torrent->start_torrent(std::nullopt, false)), "torrent was removed");
}

}  // namespace
}  // namespace qv::engine
