#include <gmock/gmock.h>

#include "engine/torrent/chunk_tracker/piece_picker.h"
#include "tests/support/results.h"
#include "tests/support/test_torrent.h"

namespace qv::engine {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using Files = std::vector<std::size_t>;

constexpr std::uint32_t piece_length = 2 * chunk_size;

ChunkTracker empty_tracker(const test::TestTorrent& torrent, const FileSelection& only_files = std::nullopt) {
    HaveBitfield nothing{Bitfield(torrent.info->lengths.total_pieces())};
    return ChunkTracker::create(torrent.info, std::move(nothing), only_files).value();
}

TEST(ChunkTracker, CountsBytesByPieceAndByFile) {
    const test::TestTorrent torrent({.files = {{"a", 40'000}, {"empty", 0}, {"b", 100}, {"c", 30'000}}});
    // Piece 0, and bits beyond the last piece, which mean nothing.
    HaveBitfield have(Bitfield::from_bytes(Bytes{0b1000'0111}));
    ChunkTracker chunks = ChunkTracker::create(torrent.info, std::move(have), Files{2}).value();
    EXPECT_EQ(chunks.totals(), (HaveNeededSelected{32768, 32768, 32768}));
    EXPECT_THAT(chunks.queue().bytes(), ElementsAre(0b0100'0000));

    chunks.mark_piece_have(2);
    EXPECT_EQ(chunks.totals(), (HaveNeededSelected{32768 + 4564, 32768, 32768}));
    EXPECT_THAT(chunks.file_progress(), ElementsAre(32768, 0, 0, 4564));
    chunks.mark_piece_have(1);
    EXPECT_TRUE(chunks.is_finished());
    EXPECT_THAT(chunks.file_progress(), ElementsAre(40'000, 0, 100, 30'000));

    EXPECT_EQ(test::failure_of(ChunkTracker::create(torrent.info, HaveBitfield(Bitfield(9)), std::nullopt)),
              "error computing needed pieces: have_pieces.len() != selected_pieces.len(), 16 != 8");
}

TEST(ChunkTracker, QueuesWhatIsSelectedAndNothingElse) {
    const test::TestTorrent torrent({.files = {{"a", 65536}, {".pad", 32768, true}, {"b", 65536}}});
    ChunkTracker chunks = empty_tracker(torrent);
    EXPECT_THAT(chunks.queue().bytes(), ElementsAre(0b1101'1000));
    EXPECT_FALSE(chunks.update_selected_files(Files{2}));
    chunks.mark_piece_broken_if_not_have(0);
    EXPECT_THAT(chunks.queue().bytes(), ElementsAre(0b0001'1000));
    EXPECT_TRUE(chunks.update_selected_files(Files{0}));
    EXPECT_THAT(chunks.queue().bytes(), ElementsAre(0b1100'0000));
}

TEST(ChunkTracker, FlushesEvery16MiBAndAtTheEnd) {
    const test::TestTorrent torrent({.length = 20 << 20, .piece_length = 4 << 20});
    net::Queue<BitfieldCopy> copies;
    ChunkTracker chunks =
        ChunkTracker::create(torrent.info, HaveBitfield(Bitfield(5), copies.sender), std::nullopt).value();
    for (std::uint32_t piece = 0; piece < 5; ++piece) chunks.mark_piece_have(piece);
    EXPECT_THAT(copies.receiver.try_receive().value().bits.bytes(), ElementsAre(0b1111'0000));
    EXPECT_THAT(copies.receiver.try_receive().value().bits.bytes(), ElementsAre(0b1111'1000));
    EXPECT_FALSE(copies.receiver.try_receive());
}

Endpoint peer(std::uint8_t number) { return {{10, 0, 0, number}, 1}; }

TEST(ChunkReservations, AllowsOneBackupInTheEndGameAndATakeoverLater) {
    const net::Clock::time_point start;
    ChunkReservations reservations(2);
    reservations.reserve(0, peer(1), start);
    EXPECT_FALSE(reservations.chunk_may_be_taken(0, peer(2), start + 1499ms));
    EXPECT_TRUE(reservations.chunk_may_be_taken(0, peer(2), start + 1500ms));

    reservations.reserve(1, peer(1), start);
    EXPECT_FALSE(reservations.chunk_may_be_taken(0, peer(1), start));
    EXPECT_TRUE(reservations.chunk_may_be_taken(0, peer(2), start));
    reservations.reserve(0, peer(2), start);
    EXPECT_FALSE(reservations.chunk_may_be_taken(0, peer(3), start));

    reservations.release(peer(1));
    EXPECT_FALSE(reservations.chunk_may_be_taken(0, peer(3), start)) << "the backup owns it now";
    EXPECT_TRUE(reservations.chunk_may_be_taken(1, peer(3), start));
}

// File 0 ("z") has the pieces 0 to 7, file 1 ("a") 8 to 11. Every piece has two chunks.
class Picking : public testing::Test {
protected:
    std::optional<PieceChoice> choose(std::uint8_t number, std::optional<net::Clock::duration> average = {}) {
        return picker.choose_next_piece(tracker, {peer(number), peer_pieces, average}, streams, now);
    }
    ChunkInfo chunk(std::uint32_t piece, std::uint32_t index) const {
        return torrent.info->lengths.chunk(piece, index);
    }
    // The pieces that a peer gets when it requests each one whole.
    std::vector<std::uint32_t> all_choices(std::uint8_t number) {
        std::vector<std::uint32_t> pieces;
        while (const auto choice = choose(number)) {
            pieces.push_back(choice->piece);
            for (const std::uint32_t index : {0, 1}) {
                tracker.reserve_chunk(chunk(choice->piece, index), peer(number), now);
            }
        }
        return pieces;
    }
    std::optional<CompletedPiece> deliver(std::uint8_t number, std::uint32_t piece, std::uint32_t index) {
        EXPECT_TRUE(tracker.begin_write(chunk(piece, index), peer(number)));
        return tracker.end_write(chunk(piece, index), peer(number), now);
    }
    void open_stream_at(std::uint32_t piece) {
        const std::size_t file_id = piece < 8 ? 0 : 1;
        const TorrentFile& file = torrent.info->files[file_id];
        streams.push_back({file_id, std::uint64_t{piece} * piece_length + 5, file.offset + file.length});
    }
    void peers_have_only(std::uint32_t piece) {
        peer_pieces = Bitfield(12);
        peer_pieces.set(piece);
    }

    const test::TestTorrent torrent{{.files = {{"z", 8 * piece_length}, {"a", 4 * piece_length}}}};
    PieceTracker tracker{empty_tracker(torrent)};
    PiecePicker picker{*torrent.info};
    Bitfield peer_pieces = Bitfield::from_bytes(Bytes{0xff, 0xff});
    std::vector<StreamPosition> streams;
    net::Clock::time_point now = net::Clock::time_point() + 1h;
};

TEST_F(Picking, TakesFilesByPathWithTheirEndsFirst) {
    EXPECT_THAT(all_choices(1), ElementsAre(8, 11, 9, 10, 0, 7, 1, 2, 3, 4, 5, 6));
}

TEST_F(Picking, TakesWhatLiesAheadOfAReaderFirstEvenIfNotSelected) {
    tracker.update_selected_files(Files{1});
    open_stream_at(3);
    EXPECT_THAT(all_choices(1), ElementsAre(3, 4, 7, 5, 6, 8, 11, 9, 10));
}

TEST_F(Picking, ServesTwoReadersInTurn) {
    open_stream_at(4);
    open_stream_at(8);
    const auto pieces = all_choices(1);
    const std::uint32_t ahead[] = {0, 1, 3, 2};  // the files' last pieces come third
    for (std::size_t turn = 0; turn < std::size(ahead); ++turn) {
        EXPECT_THAT(std::span(pieces).subspan(2 * turn, 2),
                    testing::UnorderedElementsAre(4 + ahead[turn], 8 + ahead[turn]));
    }
}

TEST(PickingBeyondTheWindow, GoesOnFromTheReaderAndFillsTheGapLast) {
    const test::TestTorrent torrent({.length = 7 * piece_length});
    PieceTracker tracker(empty_tracker(torrent));
    PiecePicker picker(*torrent.info);
    const Bitfield all = Bitfield::from_bytes(Bytes{0xff});
    const StreamPosition short_window{0, 3 * piece_length, 4 * piece_length};
    for (const std::uint32_t expected : {3, 0, 6, 4, 5, 1, 2}) {
        EXPECT_EQ(picker.choose_next_piece(tracker, {peer(1), all}, {&short_window, 1}, {})->piece, expected);
        for (const std::uint32_t index : {0, 1}) {
            tracker.reserve_chunk(torrent.info->lengths.chunk(expected, index), peer(1), {});
        }
    }
}

TEST(StreamWindow, SpansTheReadAheadWithinTheFile) {
    constexpr std::uint64_t mib = 1 << 20;
    const Lengths lengths = Lengths::create(100 * mib, mib).value();
    EXPECT_EQ(stream_window_pieces({0, 2 * mib, 90 * mib}, lengths), (PieceRange{2, 34}));
    EXPECT_EQ(stream_window_pieces({0, 2 * mib + 1, 90 * mib}, lengths), (PieceRange{2, 35}));
    EXPECT_EQ(stream_window_pieces({0, 80 * mib, 90 * mib}, lengths), (PieceRange{80, 90}));
    EXPECT_TRUE(stream_window_pieces({0, 100 * mib, 100 * mib}, lengths).empty());
}

TEST_F(Picking, LetsThreePeersJoinAReadersPieceAndHandsItToTheFirst) {
    open_stream_at(3);
    EXPECT_EQ(choose(1), (PieceChoice{3, false}));
    for (const std::uint8_t joiner : {2, 3, 4}) EXPECT_EQ(choose(joiner), (PieceChoice{3, true}));
    EXPECT_EQ(choose(5), (PieceChoice{4, false}));

    EXPECT_TRUE(tracker.release_peer(peer(1)));
    EXPECT_EQ(tracker.inflight_pieces().at(3).owner, peer(2));
    EXPECT_TRUE(tracker.release_peer(peer(5)));
    EXPECT_TRUE(tracker.chunks().queue().test(4));
}

TEST_F(Picking, FinishesAnInheritedPieceAfterTheReaderHasLeft) {
    peers_have_only(3);
    open_stream_at(3);
    choose(1);
    tracker.reserve_chunk(chunk(3, 0), peer(1), now);
    choose(2);
    tracker.reserve_chunk(chunk(3, 1), peer(2), now);
    deliver(2, 3, 1);
    streams.clear();
    tracker.release_peer(peer(1));
    EXPECT_THAT(all_choices(2), ElementsAre(3));
}

TEST_F(Picking, LeavesAPieceForAReadersAndResumesItInItsTurn) {
    const auto interrupt = [&](std::uint8_t number, std::uint32_t current) {
        return PiecePicker::choose_more_urgent_piece(tracker, {peer(number), peer_pieces, {}}, current,
                                                     streams, now);
    };
    open_stream_at(5);
    EXPECT_EQ(choose(1)->piece, 5U);
    tracker.reserve_chunk(chunk(5, 0), peer(1), now);
    EXPECT_EQ(interrupt(1, 5), std::nullopt);

    streams.clear();
    open_stream_at(2);
    EXPECT_EQ(interrupt(1, 5), (PieceChoice{2, false}));
    EXPECT_EQ(interrupt(2, 8), (PieceChoice{2, true}));
    for (const std::uint32_t index : {0, 1}) tracker.reserve_chunk(chunk(2, index), peer(1), now);
    EXPECT_THAT(all_choices(1), ElementsAre(3, 7, 4, 5, 6, 8, 11, 9, 10, 0, 1));
    EXPECT_EQ(interrupt(3, 8), std::nullopt) << "nothing is left to ask for";
}

// Otherwise its file would have a hole until the whole torrent is there.
TEST_F(Picking, ResumesAPieceBehindTheReaderBeforeItBeginsAnotherFile) {
    EXPECT_EQ(choose(1)->piece, 8U);
    tracker.reserve_chunk(chunk(8, 0), peer(1), now);
    open_stream_at(10);
    EXPECT_THAT(all_choices(1), ElementsAre(10, 11, 8, 9, 0, 7, 1, 2, 3, 4, 5, 6));
}

TEST_F(Picking, FetchesASharedPieceThatFailedFromOnePeer) {
    peers_have_only(3);
    open_stream_at(3);
    choose(1);
    choose(2);
    deliver(1, 3, 0);
    EXPECT_TRUE(deliver(2, 3, 1).value().shared);
    tracker.end_check(3, false);

    EXPECT_EQ(choose(2), (PieceChoice{3, false}));
    EXPECT_EQ(choose(1), std::nullopt);
    deliver(2, 3, 0);
    EXPECT_FALSE(deliver(2, 3, 1).value().shared);
    tracker.end_check(3, true);
    EXPECT_FALSE(tracker.is_single_peer_piece(3));
}

TEST_F(Picking, StealsEagerlyAtTenTimesItsAverageAndBlamesNobodyForAMixedPiece) {
    EXPECT_EQ(choose(1)->piece, 8U);
    deliver(1, 8, 0);
    now += 999ms;
    EXPECT_EQ(choose(2, 100ms)->piece, 11U);
    now += 1ms;
    EXPECT_EQ(choose(2, 100ms), (PieceChoice{8, false, peer(1)}));
    EXPECT_EQ(tracker.may_request(chunk(8, 1), peer(1), now), ChunkVerdict::stop);
    EXPECT_FALSE(tracker.begin_write(chunk(8, 1), peer(1)));
    EXPECT_TRUE(deliver(2, 8, 1).value().shared);
}

TEST_F(Picking, StealsAsALastResort) {
    peers_have_only(3);
    choose(1);
    now += 299ms;
    EXPECT_EQ(choose(2, 100ms), std::nullopt);
    now += 1ms;
    EXPECT_EQ(choose(2, 100ms), (PieceChoice{3, false, peer(1)}));
    now += PiecePicker::stalled_piece_age - 1ms;
    EXPECT_EQ(choose(3), std::nullopt);
    now += 1ms;
    EXPECT_EQ(choose(3), (PieceChoice{3, false, peer(2)}));
}

TEST_F(Picking, LetsNobodyTouchAChunkBeingWrittenOrAPieceBeingVerified) {
    peers_have_only(3);
    open_stream_at(3);
    choose(1);
    choose(2);
    deliver(1, 3, 0);
    ASSERT_TRUE(tracker.begin_write(chunk(3, 1), peer(1)));
    EXPECT_FALSE(tracker.begin_write(chunk(3, 1), peer(2)));
    ASSERT_TRUE(tracker.end_write(chunk(3, 1), peer(1), now));

    now += 1h;
    tracker.release_peer(peer(1));
    tracker.release_peer(peer(2));
    tracker.update_selected_files(Files{});
    tracker.update_selected_files(std::nullopt);
    EXPECT_EQ(choose(3, 1ms), std::nullopt);

    const ChunkTracker paused = std::move(tracker).into_chunk_tracker();
    EXPECT_TRUE(paused.queue().test(3)) << "a pause during the hash check must not lose the piece";
    EXPECT_EQ(paused.received_chunks(3), 0U);
}

}  // namespace
}  // namespace qv::engine
