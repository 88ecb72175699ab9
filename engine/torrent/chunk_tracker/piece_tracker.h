// The pieces that peers are fetching now, on top of a ChunkTracker. It exists while a torrent is live.
//
// A piece is in flight from its reservation until its hash has been checked, and each of its chunks is
// written by exactly one peer at a time. So no write can land in a piece that is being verified, or that is
// had. It has no lock of its own; time is an argument.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "base/address.h"
#include "engine/torrent/chunk_tracker/chunk_reservations.h"
#include "engine/torrent/chunk_tracker/chunk_tracker.h"

namespace qv::engine {

struct InflightPiece {
    static constexpr std::size_t max_joined = 3;

    Endpoint owner;
    std::vector<Endpoint> joined;  // helping, because a stream waits for the piece
    std::vector<Endpoint> robbed;  // the owner before each steal
    ChunkReservations reservations;
    net::Clock::time_point started;        // when the owner reserved or stole it
    net::Clock::time_point last_progress;  // that, or when the latest chunk arrived
    bool shared = false;                   // it may hold chunks of several peers
    bool verifying = false;                // all chunks are there

    bool involves(const Endpoint& peer) const;
};

enum class ChunkVerdict {
    stop,  // the piece is no longer this peer's
    skip,
    go,
};

// A piece whose last chunk has been written.
struct CompletedPiece {
    net::Clock::duration download_time{};
    bool shared = false;
};

class PieceTracker {
public:
    using TimePoint = net::Clock::time_point;

    explicit PieceTracker(ChunkTracker chunks);
    // For a pause: all pieces in flight return to the queue.
    ChunkTracker into_chunk_tracker() &&;

    const ChunkTracker& chunks() const { return chunks_; }
    const std::map<std::uint32_t, InflightPiece>& inflight_pieces() const { return inflight_pieces_; }
    // It failed its hash check while shared, and is fetched from one peer now so that the culprit shows.
    bool is_single_peer_piece(std::uint32_t piece) const { return single_peer_pieces_.contains(piece); }

    // Whether a chunk of it is on its way to the disk.
    bool is_being_written(std::uint32_t piece) const;

    bool update_selected_files(const FileSelection& only_files);

    // --- Who works on a piece -----------------------------------------------------------------------

    void reserve_fresh_piece(std::uint32_t piece, const Endpoint& peer, TimePoint now);
    void join_piece(std::uint32_t piece, const Endpoint& peer);
    // Returns the previous owner.
    Endpoint steal_piece(std::uint32_t piece, const Endpoint& thief, TimePoint now);
    // The peer has died or choked us. Its pieces go to their first joiner, or back to the queue. Returns
    // whether it worked on any.
    bool release_peer(const Endpoint& peer);

    // --- Requesting ---------------------------------------------------------------------------------

    ChunkVerdict may_request(const ChunkInfo& chunk, const Endpoint& peer, TimePoint now) const;
    // The same, and `go` records the reservation.
    ChunkVerdict reserve_chunk(const ChunkInfo& chunk, const Endpoint& peer, TimePoint now);
    bool has_chunk_to_request(std::uint32_t piece, const Endpoint& peer, TimePoint now) const;
    // Whether the piece, which is in flight, lacks a chunk that nobody has been asked for.
    bool has_unreserved_chunk(std::uint32_t piece) const;

    // --- Receiving: begin_write, the write, end_write, and for the last chunk the check and end_check ---

    // False when the chunk is not wanted from this peer, or not any more.
    bool begin_write(const ChunkInfo& chunk, const Endpoint& peer);
    std::optional<CompletedPiece> end_write(const ChunkInfo& chunk, const Endpoint& peer, TimePoint now);
    // The piece is had now, or returns to the queue.
    void end_check(std::uint32_t piece, bool verified);

private:
    bool is_missing(const ChunkInfo& chunk) const;

    ChunkTracker chunks_;
    std::map<std::uint32_t, InflightPiece> inflight_pieces_;
    std::set<std::uint32_t> single_peer_pieces_;
    std::set<ChunkInfo> being_written_;
};

}  // namespace qv::engine
