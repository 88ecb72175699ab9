#include "engine/torrent/chunk_tracker/chunk_reservations.h"

#include <utility>

namespace qv::engine {

bool ChunkReservations::chunk_may_be_taken(std::uint32_t chunk_index, const Endpoint& peer,
                                           net::Clock::time_point now) const {
    const auto& entry = entries_[chunk_index];
    if (!entry || now - entry->reserved_at >= takeover_age) return true;
    return reserved_ == entries_.size() && entry->owner != peer && !entry->backup;
}

void ChunkReservations::reserve(std::uint32_t chunk_index, const Endpoint& peer, net::Clock::time_point now) {
    auto& entry = entries_[chunk_index];
    if (!entry) ++reserved_;
    if (entry && now - entry->reserved_at < takeover_age) {
        entry->backup = peer;
    } else {
        entry = Reservation{peer, std::nullopt, now};
    }
}

void ChunkReservations::release(const Endpoint& peer) {
    for (auto& entry : entries_) {
        if (!entry) continue;
        if (entry->backup == peer) entry->backup.reset();
        if (entry->owner != peer) continue;
        if (entry->backup) {
            entry->owner = *std::exchange(entry->backup, std::nullopt);
        } else {
            entry.reset();
            --reserved_;
        }
    }
}

}  // namespace qv::engine
