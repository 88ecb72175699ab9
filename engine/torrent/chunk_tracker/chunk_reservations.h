// Which peer has asked for which chunk of one piece, so that peers who share the piece fetch different
// chunks.
//
// A chunk has one owner. Once every chunk has one, a second peer may ask for the same chunk as its backup
// (the end game), and a reservation that has gone unanswered for `takeover_age` may be taken over.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <vector>

#include "base/address.h"
#include "net/timer.h"

namespace qv::engine {

class ChunkReservations {
public:
    static constexpr std::chrono::milliseconds takeover_age{1500};

    explicit ChunkReservations(std::uint32_t chunk_count) : entries_(chunk_count) {}

    bool is_reserved(std::uint32_t chunk_index) const { return entries_[chunk_index].has_value(); }
    bool chunk_may_be_taken(std::uint32_t chunk_index, const Endpoint& peer,
                            net::Clock::time_point now) const;
    // Only a chunk that may be taken.
    void reserve(std::uint32_t chunk_index, const Endpoint& peer, net::Clock::time_point now);
    // Drops all reservations of the peer; a backup becomes the owner.
    void release(const Endpoint& peer);

private:
    struct Reservation {
        Endpoint owner;
        std::optional<Endpoint> backup;
        net::Clock::time_point reserved_at;
    };

    std::vector<std::optional<Reservation>> entries_;
    std::size_t reserved_ = 0;
};

}  // namespace qv::engine
