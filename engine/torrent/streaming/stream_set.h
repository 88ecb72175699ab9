// The open streams of one torrent: where each of them reads, which steers the choice of pieces, and how to
// wake those that wait for a piece. Any thread may use it; its lock is the innermost of a torrent.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <mutex>
#include <vector>

#include "engine/torrent/formats/lengths.h"
#include "net/sync.h"

namespace qv::engine {

// How far ahead of a reader pieces come before all others.
inline constexpr std::uint64_t read_ahead_bytes = std::uint64_t{32} * 1024 * 1024;

// The pieces [first, end).
struct PieceRange {
    std::uint32_t first = 0;
    std::uint32_t end = 0;

    bool empty() const { return first >= end; }
    bool operator==(const PieceRange&) const = default;
};

struct StreamPosition {
    std::size_t file_id = 0;
    std::uint64_t offset = 0;    // of the next byte to read, in the torrent's content
    std::uint64_t file_end = 0;  // the same for the end of the file
};

// The pieces from the reader's position to the end of its read-ahead, or of its file.
PieceRange stream_window_pieces(const StreamPosition& position, const Lengths& lengths);

class StreamSet {
public:
    using StreamId = std::uint64_t;

    // `wake` is notified when the stream should look at its piece again.
    StreamId add(const StreamPosition& position, net::Notify wake);
    void move(StreamId id, std::uint64_t offset);
    void remove(StreamId id);

    // In the order of opening.
    std::vector<StreamPosition> positions() const;

    void wake_readers_of(std::uint32_t piece, const Lengths& lengths);
    void wake_all();

private:
    struct StreamEntry {
        StreamPosition position;
        net::Notify wake;
    };

    mutable std::mutex mutex_;
    StreamId next_id_ = 0;
    std::map<StreamId, StreamEntry> entries_;
};

}  // namespace qv::engine
