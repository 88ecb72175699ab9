#include "engine/torrent/torrent_state/live/live_peer_state.h"

#include "engine/torrent/formats/log_targets.h"
#include "platform/log.h"

namespace qv::engine {
namespace {

// A full window is refilled once this part of it is free, so that several requests leave in one write.
constexpr std::size_t refill_divisor = 8;

}  // namespace

std::optional<net::Clock::duration> PeerCounters::average_piece_time() const {
    const std::uint32_t pieces = verified_pieces;
    const std::uint64_t average_ms = pieces == 0 ? 0 : total_piece_download_ms / pieces;
    if (average_ms == 0) return std::nullopt;
    return std::chrono::milliseconds(average_ms);
}

void LivePeerState::set_bitfield(Bitfield bitfield) {
    const std::scoped_lock lock(mutex_);
    bitfield_ = std::move(bitfield);
    bitfield_changed_.notify_all();
}

bool LivePeerState::set_have(std::uint32_t piece, const Lengths& lengths) {
    const std::scoped_lock lock(mutex_);
    if (bitfield_.empty()) bitfield_ = Bitfield(lengths.total_pieces());
    if (piece >= bitfield_.size()) return false;
    bitfield_.set(piece);
    bitfield_changed_.notify_all();
    return true;
}

bool LivePeerState::has_announced_pieces() const {
    const std::scoped_lock lock(mutex_);
    return !bitfield_.empty();
}

bool LivePeerState::has_announced(std::uint32_t piece) const {
    const std::scoped_lock lock(mutex_);
    return bitfield_.test(piece);
}

bool LivePeerState::is_seed(const Lengths& lengths) const {
    const std::scoped_lock lock(mutex_);
    return bitfield_.all(0, lengths.total_pieces());
}

void LivePeerState::set_choked(bool choked) {
    const std::scoped_lock lock(mutex_);
    i_am_choked_ = choked;
    if (choked) {
        late_cancelled_request_tolerance_ += inflight_requests_.size();
        inflight_requests_.clear();
    }
    request_slots_changed_.notify_all();
}

void LivePeerState::limit_request_window(std::size_t requests) {
    const std::scoped_lock lock(mutex_);
    const std::size_t previous = request_window_.limit();
    request_window_.set_limit(requests);
    if (request_window_.limit() != previous) {
        platform::log_debug(live_log_target,
                            "updated peer request window from extended handshake reqq={} request_window={}",
                            requests, request_window_.limit());
    }
    request_slots_changed_.notify_all();
}

bool LivePeerState::has_request_slot() const {
    const std::scoped_lock lock(mutex_);
    return !i_am_choked_ && inflight_requests_.size() < request_window_.size(net::now());
}

bool LivePeerState::add_request(const ChunkInfo& chunk) {
    const std::scoped_lock lock(mutex_);
    return inflight_requests_.insert(chunk).second;
}

LivePeerState::Receipt LivePeerState::finish_request(const ChunkInfo& chunk) {
    const std::scoped_lock lock(mutex_);
    if (inflight_requests_.erase(chunk) == 0) {
        if (late_cancelled_request_tolerance_ == 0) return Receipt::unrequested;
        --late_cancelled_request_tolerance_;
        return Receipt::cancelled;
    }
    const auto now = net::now();
    request_window_.on_block_received(now);
    const std::size_t window = request_window_.size(now);
    if (inflight_requests_.size() <= window - window / refill_divisor) request_slots_changed_.notify_all();
    return Receipt::requested;
}

void LivePeerState::cancel_requests(std::uint32_t piece) {
    const std::scoped_lock lock(mutex_);
    auto request = inflight_requests_.lower_bound(ChunkInfo{.piece_index = piece});
    while (request != inflight_requests_.end() && request->piece_index == piece) {
        tx_.push(Message(message::Cancel{piece, request->offset, request->size}));
        request = inflight_requests_.erase(request);
        ++late_cancelled_request_tolerance_;
    }
    request_slots_changed_.notify_all();
}

std::size_t LivePeerState::open_requests() const {
    const std::scoped_lock lock(mutex_);
    return inflight_requests_.size();
}

}  // namespace qv::engine
