// What is known of the peer at the other end of one connection, and the requests that are open with it.
//
// The connection's handler and requester use it, and so do other peers' tasks when they steal a piece or
// complete the download; any thread may call anything.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <set>

#include "base/address.h"
#include "engine/torrent/formats/bitfield.h"
#include "engine/torrent/formats/lengths.h"
#include "engine/torrent/peer_connection/handler.h"
#include "engine/torrent/torrent_state/live/request_window.h"
#include "net/queue.h"
#include "net/sync.h"

namespace qv::engine {

// Of one address, over all its connections.
struct PeerCounters {
    std::atomic<std::uint64_t> fetched_bytes = 0;
    std::atomic<std::uint64_t> uploaded_bytes = 0;
    std::atomic<std::uint64_t> verified_bytes = 0;
    std::atomic<std::uint64_t> total_piece_download_ms = 0;
    std::atomic<std::uint64_t> total_time_connecting_ms = 0;
    std::atomic<std::uint32_t> fetched_chunks = 0;
    std::atomic<std::uint32_t> verified_pieces = 0;
    std::atomic<std::uint32_t> steals = 0;
    std::atomic<std::uint32_t> stolen_from = 0;
    std::atomic<std::uint32_t> outgoing_connection_attempts = 0;
    std::atomic<std::uint32_t> outgoing_connections = 0;
    std::atomic<std::uint32_t> incoming_connections = 0;
    std::atomic<std::uint32_t> errors = 0;

    // Nothing until it can be told from zero.
    std::optional<net::Clock::duration> average_piece_time() const;
};

class LivePeerState {
public:
    enum class Receipt { requested, cancelled, unrequested };

    LivePeerState(const Endpoint& address, std::shared_ptr<PeerCounters> counters,
                  net::Sender<WriterRequest> tx, bool incoming)
        : address_(address), counters_(std::move(counters)), tx_(std::move(tx)), incoming_(incoming) {}

    const Endpoint& address() const { return address_; }
    PeerCounters& counters() const { return *counters_; }
    const net::Sender<WriterRequest>& tx() const { return tx_; }
    bool is_incoming() const { return incoming_; }
    net::Clock::time_point began() const { return began_; }

    // --- The peer's pieces; none are known until its first Bitfield or Have ---------------------------

    void set_bitfield(Bitfield bitfield);
    // False when the piece lies beyond the bitfield.
    bool set_have(std::uint32_t piece, const Lengths& lengths);
    bool has_announced_pieces() const;
    bool has_announced(std::uint32_t piece) const;
    bool is_seed(const Lengths& lengths) const;
    template <class Read>
    auto with_bitfield(Read read) const {
        const std::scoped_lock lock(mutex_);
        return read(bitfield_);
    }
    net::Notify::Wait bitfield_changed() { return bitfield_changed_.wait(); }

    void set_interested() { peer_interested_ = true; }
    bool is_interested() const { return peer_interested_; }

    // --- Our requests -------------------------------------------------------------------------------

    // A peer that chokes us discards the open requests (BEP 3), so they are forgotten here too.
    void set_choked(bool choked);
    void limit_request_window(std::size_t requests);
    // Unchoked, and fewer requests open than the window allows.
    bool has_request_slot() const;
    net::Notify::Wait request_slots_changed() { return request_slots_changed_.wait(); }

    // False when it is open already.
    bool add_request(const ChunkInfo& chunk);
    // A block has arrived. Each request that was given up allows one block that nobody waits for.
    Receipt finish_request(const ChunkInfo& chunk);
    // Sends a Cancel for each open request of the piece.
    void cancel_requests(std::uint32_t piece);
    std::size_t open_requests() const;

private:
    const Endpoint address_;
    const std::shared_ptr<PeerCounters> counters_;
    const net::Sender<WriterRequest> tx_;
    const bool incoming_;
    const net::Clock::time_point began_ = net::now();
    net::Notify bitfield_changed_;
    net::Notify request_slots_changed_;
    std::atomic<bool> peer_interested_ = false;

    mutable std::mutex mutex_;
    Bitfield bitfield_;
    bool i_am_choked_ = true;
    RequestWindow request_window_;
    std::set<ChunkInfo> inflight_requests_;
    std::size_t late_cancelled_request_tolerance_ = 0;
};

}  // namespace qv::engine
