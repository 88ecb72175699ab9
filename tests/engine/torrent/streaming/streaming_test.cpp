// Watching while it downloads.
#include "tests/engine/torrent/torrent_state/torrent_fixture.h"

namespace qv::engine {
namespace {

using namespace std::chrono_literals;
using test::failure_of;
using SeekFrom = TorrentFileStream::SeekFrom;

constexpr std::uint32_t piece_length = 4 * chunk_size;
constexpr std::int64_t film_offset = 1000;
constexpr std::int64_t film_length = 4'000'000;
const test::TestTorrentSpec release{.files = {{"notes", film_offset}, {"film", film_length}, {"empty", 0}},
                                    .piece_length = piece_length};
const std::vector<std::size_t> no_files;

class Streaming : public test::TorrentFixture {
protected:
    TorrentFileStream open(std::size_t file = 1) const {
        return within(1s, torrent->open_torrent_file_stream(file)).value();
    }
    testing::AssertionResult reads_right_bytes_within(net::Clock::duration time, TorrentFileStream& stream) {
        const auto expected = content->content.begin() + film_offset + std::ptrdiff_t(stream.position());
        const auto bytes = within(time, stream.read(1'000'000));
        if (!bytes) return test::succeeded(bytes);
        return testing::AssertionResult(!bytes->empty() &&
                                        std::equal(bytes->begin(), bytes->end(), expected));
    }
};

TEST_F(Streaming, ReadsUpToTheEndOfAPieceOrOfTheFile) {
    create_with_data(release);
    ASSERT_OK(torrent->start_torrent(std::nullopt, true));
    run_for(1s);
    TorrentFileStream stream = open();
    const auto read_size = [&](std::size_t max) { return within(1s, stream.read(max)).value().size(); };
    EXPECT_EQ(read_size(10), 10U);
    EXPECT_EQ(stream.seek(piece_length - film_offset - 11, SeekFrom::current),
              piece_length - film_offset - 1);
    EXPECT_EQ(read_size(100), 1U);
    EXPECT_EQ(stream.seek(-3, SeekFrom::end), film_length - 3);
    EXPECT_EQ(read_size(100), 3U);
    EXPECT_EQ(read_size(100), 0U);

    const std::pair<std::int64_t, SeekFrom> invalid[] = {
        {-1, SeekFrom::start},      {film_length + 1, SeekFrom::start},    {1, SeekFrom::end},
        {INT64_MIN, SeekFrom::end}, {-film_length - 1, SeekFrom::current}, {INT64_MAX, SeekFrom::current}};
    for (const auto& [offset, origin] : invalid) {
        EXPECT_EQ(failure_of(stream.seek(offset, origin)), "invalid seek") << offset;
    }
    EXPECT_EQ(stream.position(), film_length);

    stream = open(2);
    EXPECT_EQ(read_size(100), 0U);
}

// Nothing is selected, so the seeder idles whenever the reader's window is there. No timer may stand between
// a seek and its piece: four blocks take 4 ms.
TEST_F(Streaming, AnswersASeekAsSoonAsItsPieceHasArrived) {
    create(release, no_files);
    start();
    TorrentFileStream stream = open();
    ASSERT_OK(stream.seek(0, SeekFrom::end));
    const auto seeder = connect_seeder();
    for (const std::int64_t position : {3'999'999, 3'000'000, 1'234'567, 0}) {
        run_for(1s);
        const std::size_t earlier_requests = seeder->requests.size();
        ASSERT_OK(stream.seek(position));
        EXPECT_TRUE(reads_right_bytes_within(5ms, stream)) << position;
        EXPECT_EQ(seeder->requests.at(earlier_requests).piece, (film_offset + position) / piece_length);
    }
}

TEST_F(Streaming, WaitsOnlyForTheOpenRequestsOfABusyPeer) {
    create(release);
    start();
    connect_seeder();
    run_for(10ms);
    TorrentFileStream stream = open();
    ASSERT_OK(stream.seek(3'800'000));
    EXPECT_TRUE(reads_right_bytes_within((128 + 4 + 4) * 1ms, stream));
}

// Its request window holds 17 blocks at this rate.
TEST_F(Streaming, ASeekWaitsBehindFewBlocksOfASlowSeeder) {
    create(release);
    start();
    TorrentFileStream stream = open();
    connect_seeder({.time_per_block = 160ms});  // 100 KB/s
    run_for(10s);
    const auto fetched_blocks = [&] { return session->stats.fetched_bytes / chunk_size; };
    const std::uint64_t before = fetched_blocks();
    ASSERT_OK(stream.seek(3'800'000));
    ASSERT_TRUE(reads_right_bytes_within(1min, stream));
    EXPECT_LE(fetched_blocks() - before, 17 + piece_length / chunk_size);
}

TEST_F(Streaming, ASeekInterruptsLargePiecesAndTheyAreFinishedLater) {
    constexpr std::uint32_t large_piece = 256 * chunk_size;
    constexpr std::uint64_t seeder_count = 4;
    create({.length = 12 * large_piece, .piece_length = large_piece});
    start();
    std::vector<std::shared_ptr<test::FakeSeeder>> seeders;
    while (seeders.size() < seeder_count) seeders.push_back(connect_seeder({.time_per_block = 160ms}));
    run_for(5s);
    const std::uint64_t before = session->stats.fetched_bytes;
    {
        TorrentFileStream stream = open(0);
        ASSERT_OK(stream.seek(9 * large_piece));
        ASSERT_OK(within(5min, stream.read(1)));
    }
    EXPECT_LE((session->stats.fetched_bytes - before) / chunk_size, 256 + seeder_count * 2 * 17);
    EXPECT_TRUE(completes_within(5min));
}

TEST_F(Streaming, CallsBackTheSeedersThatWereNotNeeded) {
    create(release, no_files);
    start({test::peer_address});
    const auto dismissed = answer_as_seeder();
    run_for(1s);
    ASSERT_TRUE(dismissed->disconnected);
    TorrentFileStream stream = open();
    const auto opened = net::now();
    answer_as_seeder();
    EXPECT_TRUE(reads_right_bytes_within(5ms, stream));
    EXPECT_LT(net::now() - opened, 1s);
}

TEST_F(Streaming, IsNotHeldUpByAPeerThatStallsOrPoisonsItsPiece) {
    for (const test::FakeSeeder& hostile :
         {test::FakeSeeder{.stalls_after = 0}, test::FakeSeeder{.time_per_block = 2ms, .corrupts = true}}) {
        create(release);
        start();
        TorrentFileStream stream = open();
        ASSERT_OK(stream.seek(hostile.corrupts ? 0 : 2'000'000));
        connect_seeder(hostile);
        run_for(1ms);
        connect_seeder();
        EXPECT_TRUE(reads_right_bytes_within(500ms, stream)) << hostile.corrupts;
    }
}

// The fifth needs two seconds for a piece, and the four together a minute and a half. It learns its own pace
// from the piece after.
TEST_F(Streaming, AFastPeerHelpsFourSlowOnesWithTheReadersPiece) {
    create({.length = 32 << 20, .piece_length = 4 << 20});
    start();
    TorrentFileStream stream = open(0);
    for (int i = 0; i < 4; ++i) connect_seeder({.time_per_block = 1400ms});
    run_for(1s);
    connect_seeder({.time_per_block = 8ms});
    EXPECT_OK(within(8s, stream.read(1)));
}

TEST_F(Streaming, StoresBlocksWhileAllStreamsWaitAndMakesANinthWait) {
    create(release);
    start();
    std::vector<TorrentFileStream> streams;
    for (std::int64_t i = 0; i < 8; ++i) ASSERT_OK(streams.emplace_back(open()).seek(i * 500'000));
    EXPECT_EQ(within(1s, torrent->open_torrent_file_stream(1)).error().kind(), ErrorKind::timed_out);
    connect_seeder();
    for (TorrentFileStream& stream : streams) EXPECT_TRUE(reads_right_bytes_within(1s, stream));
    streams.pop_back();
    EXPECT_OK(within(1s, torrent->open_torrent_file_stream(1)));
}

TEST_F(Streaming, WaitsThroughAPauseButNotThroughARemoval) {
    create(release, no_files);
    start();
    TorrentFileStream stream = open();
    ASSERT_OK(stream.seek(-1, SeekFrom::end));
    const auto served = net::spawn(stream.read(1));
    run_for(1s);
    ASSERT_OK(torrent->pause_torrent());
    run_for(1s);
    start();
    connect_seeder({.stalls_after = 1});
    EXPECT_EQ(test::result_of(served), Bytes{content->content.back()});

    ASSERT_OK(stream.seek(0));
    const auto failed = net::spawn(stream.read(1));
    run_for(1s);
    torrent->remove();
    EXPECT_EQ(failure_of(test::result_of(failed)), "no chunk tracker, torrent neither paused nor live");
}

TEST_F(Streaming, FeedsAFilmOf40MbitFromSeedersThatGive60AlsoAfterASeek) {
    constexpr std::int64_t bytes_per_second = 40'000'000 / 8;
    create({.length = 16 * bytes_per_second, .piece_length = 1 << 20}, no_files);
    start();
    TorrentFileStream stream = open(0);
    for (const std::int64_t mbit : {10, 20, 30}) connect_seeder({.time_per_block = chunk_size * 8us / mbit});
    const auto play = [&](std::int64_t from_second, std::int64_t to_second) {
        ASSERT_OK(stream.seek(from_second * bytes_per_second));
        // The slowest seeder first works off its 128 open requests (1.7 s) and the rest of its piece (0.8 s).
        const auto film_start = net::now() + 2500ms - from_second * 1s;
        while (std::int64_t(stream.position()) < to_second * bytes_per_second) {
            const auto due = film_start + std::int64_t(stream.position()) * 1'000'000us / bytes_per_second;
            net::block_on(net::sleep_until(due));
            ASSERT_OK(within(1ms, stream.read(1 << 20))) << "stutters at " << stream.position();
        }
    };
    play(0, 3);
    play(9, 16);
}

}  // namespace
}  // namespace qv::engine
