// Which piece a peer works on next. In this order:
//
//   1. a piece that a stream is about to read and that is in flight: the peer joins it, as one of four, or as
//      the fifth when the four are far slower
//   2. a piece that a far slower peer holds
//   3. the pieces ahead of the streams, which take turns; also those that the peer has left half requested.
//      After a stream's first two comes the last piece of its file, where players look for the index
//   4. any other piece that the peer has left half requested
//   5. the selected files by their paths: a file's first and last piece, then on from where it is being read,
//      then the gap before that
//   6. what others have not delivered of a piece that the peer owns
//   7. a piece that a slower peer holds, or that has made no progress for a long time
//
// It has no lock of its own; time is an argument.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <random>
#include <span>
#include <vector>

#include "engine/torrent/chunk_tracker/piece_tracker.h"
#include "engine/torrent/streaming/stream_set.h"

namespace qv::engine {

struct PieceChoice {
    std::uint32_t piece = 0;
    bool joined = false;  // another peer owns it
    std::optional<Endpoint> stolen_from;

    bool operator==(const PieceChoice&) const = default;
};

// The peer that asks for work.
struct PickingPeer {
    Endpoint address;
    const Bitfield& pieces;
    std::optional<net::Clock::duration> average_piece_time;
};

class PiecePicker {
public:
    // After so long without a chunk any peer may take a piece, also one whose speed is not known yet.
    static constexpr std::chrono::seconds stalled_piece_age{10};

    explicit PiecePicker(const InfoDictionary& info);

    // Records the choice in the tracker.
    std::optional<PieceChoice> choose_next_piece(PieceTracker& tracker, const PickingPeer& peer,
                                                 std::span<const StreamPosition> streams,
                                                 net::Clock::time_point now);

    // For a peer in the middle of `current`: a piece that a stream is about to read and whose chunks are not
    // all requested yet. Nothing when a stream is about to read `current`. Records the choice in the tracker.
    static std::optional<PieceChoice> choose_more_urgent_piece(PieceTracker& tracker, const PickingPeer& peer,
                                                               std::uint32_t current,
                                                               std::span<const StreamPosition> streams,
                                                               net::Clock::time_point now);

private:
    std::vector<std::size_t> file_priority_;
    std::minstd_rand random_;
};

}  // namespace qv::engine
