#include "engine/torrent/streaming/stream_set.h"

#include <algorithm>

#include "engine/torrent/formats/log_targets.h"
#include "platform/log.h"

namespace qv::engine {

PieceRange stream_window_pieces(const StreamPosition& position, const Lengths& lengths) {
    if (position.offset >= position.file_end) return {};
    const std::uint64_t size = std::min(read_ahead_bytes, position.file_end - position.offset);
    return {lengths.piece_at(position.offset), lengths.piece_at(position.offset + size - 1) + 1};
}

StreamSet::StreamId StreamSet::add(const StreamPosition& position, net::Notify wake) {
    const std::scoped_lock lock(mutex_);
    entries_.emplace(next_id_, StreamEntry{position, std::move(wake)});
    return next_id_++;
}

void StreamSet::move(StreamId id, std::uint64_t offset) {
    const std::scoped_lock lock(mutex_);
    entries_.at(id).position.offset = offset;
}

void StreamSet::remove(StreamId id) {
    const std::scoped_lock lock(mutex_);
    entries_.erase(id);
}

std::vector<StreamPosition> StreamSet::positions() const {
    const std::scoped_lock lock(mutex_);
    std::vector<StreamPosition> positions;
    positions.reserve(entries_.size());
    for (const auto& [id, entry] : entries_) positions.push_back(entry.position);
    return positions;
}

void StreamSet::wake_readers_of(std::uint32_t piece, const Lengths& lengths) {
    const std::scoped_lock lock(mutex_);
    for (auto& [id, entry] : entries_) {
        if (lengths.piece_at(entry.position.offset) != piece) continue;
        platform::log_debug(streaming_log_target, "waking stream stream_id={} piece_id={}", id, piece);
        entry.wake.notify_all();
    }
}

void StreamSet::wake_all() {
    const std::scoped_lock lock(mutex_);
    for (auto& [id, entry] : entries_) entry.wake.notify_all();
}

}  // namespace qv::engine
