#include "engine/torrent/chunk_tracker/piece_tracker.h"

#include <algorithm>

#include "base/assert.h"
#include "engine/torrent/formats/log_targets.h"
#include "platform/log.h"

namespace qv::engine {

bool InflightPiece::involves(const Endpoint& peer) const {
    return owner == peer || std::ranges::find(joined, peer) != joined.end();
}

PieceTracker::PieceTracker(ChunkTracker chunks) : chunks_(std::move(chunks)) {}

ChunkTracker PieceTracker::into_chunk_tracker() && {
    for (const auto& [piece, entry] : inflight_pieces_) chunks_.mark_piece_broken_if_not_have(piece);
    return std::move(chunks_);
}

bool PieceTracker::is_being_written(std::uint32_t piece) const {
    const auto first = being_written_.lower_bound(ChunkInfo{.piece_index = piece});
    return first != being_written_.end() && first->piece_index == piece;
}

bool PieceTracker::update_selected_files(const FileSelection& only_files) {
    const bool gained = chunks_.update_selected_files(only_files);
    for (const auto& [piece, entry] : inflight_pieces_) chunks_.remove_from_queue(piece);
    return gained;
}

void PieceTracker::reserve_fresh_piece(std::uint32_t piece, const Endpoint& peer, TimePoint now) {
    QV_ASSERT(!inflight_pieces_.contains(piece) && !chunks_.have().test(piece));
    platform::log_trace(chunk_tracker_log_target, "reserved piece {}", piece);
    chunks_.remove_from_queue(piece);
    const std::uint32_t chunk_count = chunks_.info().lengths.chunk_count(piece);
    inflight_pieces_.emplace(piece, InflightPiece{.owner = peer,
                                                  .reservations = ChunkReservations(chunk_count),
                                                  .started = now,
                                                  .last_progress = now});
}

void PieceTracker::join_piece(std::uint32_t piece, const Endpoint& peer) {
    InflightPiece& entry = inflight_pieces_.at(piece);
    entry.joined.push_back(peer);
    entry.shared = true;
}

Endpoint PieceTracker::steal_piece(std::uint32_t piece, const Endpoint& thief, TimePoint now) {
    InflightPiece& entry = inflight_pieces_.at(piece);
    const Endpoint victim = std::exchange(entry.owner, thief);
    entry.robbed.push_back(victim);
    entry.started = entry.last_progress = now;
    std::erase(entry.joined, thief);
    entry.reservations.release(victim);
    // The thief must not be blamed for what the victim has sent.
    if (chunks_.received_chunks(piece) > 0) entry.shared = true;
    return victim;
}

bool PieceTracker::release_peer(const Endpoint& peer) {
    bool released = false;
    for (auto next = inflight_pieces_.begin(); next != inflight_pieces_.end();) {
        const auto current = next++;
        auto& [piece, entry] = *current;
        if (entry.verifying || !entry.involves(peer)) continue;
        released = true;
        std::erase(entry.joined, peer);
        entry.reservations.release(peer);
        if (entry.owner != peer) continue;
        if (entry.joined.empty()) {
            chunks_.mark_piece_broken_if_not_have(piece);
            inflight_pieces_.erase(current);
        } else {
            entry.owner = entry.joined.front();
            entry.joined.erase(entry.joined.begin());
        }
    }
    return released;
}

ChunkVerdict PieceTracker::may_request(const ChunkInfo& chunk, const Endpoint& peer, TimePoint now) const {
    const auto found = inflight_pieces_.find(chunk.piece_index);
    if (found == inflight_pieces_.end() || !found->second.involves(peer)) return ChunkVerdict::stop;
    const bool free =
        is_missing(chunk) && found->second.reservations.chunk_may_be_taken(chunk.chunk_index, peer, now);
    return free ? ChunkVerdict::go : ChunkVerdict::skip;
}

ChunkVerdict PieceTracker::reserve_chunk(const ChunkInfo& chunk, const Endpoint& peer, TimePoint now) {
    const ChunkVerdict verdict = may_request(chunk, peer, now);
    if (verdict == ChunkVerdict::go) {
        inflight_pieces_.at(chunk.piece_index).reservations.reserve(chunk.chunk_index, peer, now);
    }
    return verdict;
}

bool PieceTracker::has_chunk_to_request(std::uint32_t piece, const Endpoint& peer, TimePoint now) const {
    const Lengths& lengths = chunks_.info().lengths;
    for (std::uint32_t index = 0; index < lengths.chunk_count(piece); ++index) {
        const ChunkVerdict verdict = may_request(lengths.chunk(piece, index), peer, now);
        if (verdict != ChunkVerdict::skip) return verdict == ChunkVerdict::go;
    }
    return false;
}

bool PieceTracker::has_unreserved_chunk(std::uint32_t piece) const {
    const Lengths& lengths = chunks_.info().lengths;
    const ChunkReservations& reservations = inflight_pieces_.at(piece).reservations;
    for (std::uint32_t index = 0; index < lengths.chunk_count(piece); ++index) {
        if (!reservations.is_reserved(index) && is_missing(lengths.chunk(piece, index))) return true;
    }
    return false;
}

bool PieceTracker::begin_write(const ChunkInfo& chunk, const Endpoint& peer) {
    const auto found = inflight_pieces_.find(chunk.piece_index);
    if (found == inflight_pieces_.end()) {
        platform::log_debug(chunk_tracker_log_target,
                            "in-flight piece {} not found. it was probably completed by someone else",
                            chunk.piece_index);
        return false;
    }
    if (!found->second.involves(peer)) {
        platform::log_debug(chunk_tracker_log_target, "in-flight piece {} was stolen by {}, ignoring",
                            chunk.piece_index, found->second.owner.text());
        return false;
    }
    if (!is_missing(chunk)) {
        platform::log_debug(chunk_tracker_log_target,
                            "chunk already arrived from another peer, ignoring chunk_info={}", chunk.text());
        return false;
    }
    being_written_.insert(chunk);
    return true;
}

std::optional<CompletedPiece> PieceTracker::end_write(const ChunkInfo& chunk, const Endpoint& peer,
                                                      TimePoint now) {
    being_written_.erase(chunk);
    const auto found = inflight_pieces_.find(chunk.piece_index);
    if (found == inflight_pieces_.end()) return std::nullopt;  // it went back to the queue meanwhile
    InflightPiece& entry = found->second;
    entry.last_progress = now;
    if (entry.owner != peer) entry.shared = true;
    if (chunks_.mark_chunk_downloaded(chunk) != ChunkMarkingResult::completed) return std::nullopt;
    entry.verifying = true;
    return CompletedPiece{now - entry.started, entry.shared};
}

void PieceTracker::end_check(std::uint32_t piece, bool verified) {
    const bool shared = inflight_pieces_.extract(piece).mapped().shared;
    if (verified) {
        single_peer_pieces_.erase(piece);
        chunks_.mark_piece_have(piece);
    } else {
        if (shared) single_peer_pieces_.insert(piece);
        chunks_.mark_piece_broken_if_not_have(piece);
    }
}

bool PieceTracker::is_missing(const ChunkInfo& chunk) const {
    return !chunks_.has_chunk(chunk) && !being_written_.contains(chunk);
}

}  // namespace qv::engine
