#include "engine/torrent/chunk_tracker/piece_picker.h"

#include <algorithm>
#include <numeric>

#include "engine/torrent/formats/log_targets.h"
#include "platform/log.h"
#include "platform/random.h"

namespace qv::engine {
namespace {

// The piece under a reader and the next one.
constexpr std::uint32_t urgent_pieces_per_stream = 2;
// How many times as long as the peer that asks would take.
constexpr int late_factor = 3;
// How many of the thief's average piece times a piece must have been held.
constexpr int eager_steal_factor = 10;
constexpr int last_resort_steal_factor = 3;

// The first piece of the range that is set in both.
std::optional<std::uint32_t> first_in_both(const Bitfield& a, const Bitfield& b, PieceRange range) {
    const std::size_t end = std::min({std::size_t{range.end}, a.size(), b.size()});
    for (std::size_t piece = range.first; piece < end; ++piece) {
        if ((a.bytes()[piece / 8] & b.bytes()[piece / 8]) == 0) {
            piece |= 7;  // on to the next byte
        } else if (a.test(piece) && b.test(piece)) {
            return static_cast<std::uint32_t>(piece);
        }
    }
    return std::nullopt;
}

// A peer waits twice as long for a piece each time that it has lost it. Otherwise peers that never deliver
// could take it from each other, and from those that would, for ever.
int steal_backoff(const InflightPiece& piece, const Endpoint& peer) {
    constexpr std::ptrdiff_t max_doublings = 16;
    return 1 << std::min(std::ranges::count(piece.robbed, peer), max_doublings);
}

std::vector<PieceRange> stream_windows(std::span<const StreamPosition> streams, const Lengths& lengths) {
    std::vector<PieceRange> windows;
    for (const StreamPosition& stream : streams) {
        const PieceRange window = stream_window_pieces(stream, lengths);
        if (!window.empty()) windows.push_back(window);
    }
    return windows;
}

std::vector<PieceRange> urgent_parts(std::vector<PieceRange> windows) {
    for (PieceRange& window : windows) {
        window.end = window.first + std::min(urgent_pieces_per_stream, window.end - window.first);
    }
    return windows;
}

std::vector<std::uint32_t> urgent_pieces(std::vector<PieceRange> windows) {
    std::vector<std::uint32_t> pieces;
    for (const PieceRange& part : urgent_parts(std::move(windows))) {
        for (std::uint32_t piece = part.first; piece < part.end; ++piece) pieces.push_back(piece);
    }
    return pieces;
}

// A film's index mostly lies at its end. Without it the first seek would wait for two places in turn.
std::vector<PieceRange> last_pieces(std::span<const StreamPosition> streams, const Lengths& lengths) {
    std::vector<PieceRange> pieces;
    for (const StreamPosition& stream : streams) {
        if (stream.offset >= stream.file_end) continue;
        const std::uint32_t last = lengths.piece_at(stream.file_end - 1);
        pieces.push_back({last, last + 1});
    }
    return pieces;
}

// One choice for one peer.
class Pick {
public:
    Pick(PieceTracker& tracker, const PickingPeer& peer, net::Clock::time_point now)
        : tracker_(tracker), chunks_(tracker.chunks()), peer_(peer), now_(now) {}

    std::optional<PieceChoice> join_urgent_piece(std::span<const std::uint32_t> urgent) {
        for (const std::uint32_t piece : urgent) {
            if (auto choice = join(piece)) return choice;
        }
        return std::nullopt;
    }

    std::optional<PieceChoice> take_unrequested_piece(std::span<const std::uint32_t> urgent) {
        for (const std::uint32_t piece : urgent) {
            if (chunks_.have().test(piece) || !peer_.pieces.test(piece)) continue;
            if (!tracker_.inflight_pieces().contains(piece)) return reserve(piece);
            if (!tracker_.has_unreserved_chunk(piece)) continue;
            if (auto choice = join(piece)) return choice;
        }
        return std::nullopt;
    }

    std::optional<PieceChoice> steal_slow_piece(int factor) {
        if (!peer_.average_piece_time) return std::nullopt;
        return steal_oldest(&InflightPiece::started, *peer_.average_piece_time * factor);
    }

    std::optional<PieceChoice> steal_stalled_piece() {
        return steal_oldest(&InflightPiece::last_progress, PiecePicker::stalled_piece_age);
    }

    std::optional<PieceChoice> reserve_from_windows(std::vector<PieceRange> windows) {
        while (!windows.empty()) {
            for (PieceRange& window : windows) {
                const std::uint32_t piece = window.first++;
                const bool wanted =
                    !chunks_.have().test(piece) && !tracker_.inflight_pieces().contains(piece);
                if (wanted && peer_.pieces.test(piece)) return reserve(piece);
                if (is_half_requested(piece)) return PieceChoice{.piece = piece};
            }
            std::erase_if(windows, [](const PieceRange& window) { return window.empty(); });
        }
        return std::nullopt;
    }

    std::optional<PieceChoice> reserve_from_queue(std::span<const std::size_t> file_priority,
                                                  std::span<const StreamPosition> streams) {
        if (!first_queued({0, chunks_.info().lengths.total_pieces()})) return std::nullopt;
        for (const std::size_t file : file_priority) {
            if (chunks_.is_file_complete(file)) continue;
            for (const PieceRange& range : file_piece_candidates(file, streams)) {
                if (const auto piece = first_queued(range)) return reserve(*piece);
            }
        }
        return std::nullopt;
    }

    std::optional<PieceChoice> resume_half_requested_piece() const {
        for (const auto& [piece, entry] : tracker_.inflight_pieces()) {
            if (is_half_requested(piece)) return PieceChoice{.piece = piece};
        }
        return std::nullopt;
    }

    // Chunks are left over when another peer that has reserved them does not deliver, and the streams have
    // moved on.
    std::optional<PieceChoice> continue_own_piece() const {
        for (const auto& [piece, entry] : tracker_.inflight_pieces()) {
            if (entry.owner == peer_.address && tracker_.has_chunk_to_request(piece, peer_.address, now_)) {
                return PieceChoice{.piece = piece};
            }
        }
        return std::nullopt;
    }

private:
    // By this peer, which owns it.
    bool is_half_requested(std::uint32_t piece) const {
        const auto found = tracker_.inflight_pieces().find(piece);
        return found != tracker_.inflight_pieces().end() && found->second.owner == peer_.address &&
               tracker_.has_unreserved_chunk(piece);
    }

    // Whether its peers, at their pace so far, will take far longer for the piece than this one alone would.
    bool is_late(std::uint32_t piece, const InflightPiece& entry) const {
        if (!peer_.average_piece_time) return false;
        const net::Clock::duration age = now_ - entry.started;
        if (age < *peer_.average_piece_time / 2) return false;  // too early to tell
        const auto received = static_cast<std::int64_t>(std::max(chunks_.received_chunks(piece), 1UZ));
        const std::int64_t all = chunks_.info().lengths.chunk_count(piece);
        return age / received >= *peer_.average_piece_time * late_factor / all;
    }

    std::optional<PieceChoice> join(std::uint32_t piece) {
        const auto found = tracker_.inflight_pieces().find(piece);
        if (found == tracker_.inflight_pieces().end()) return std::nullopt;
        const InflightPiece& entry = found->second;
        if (entry.verifying || tracker_.is_single_peer_piece(piece) || !peer_.pieces.test(piece)) {
            return std::nullopt;
        }
        if (entry.involves(peer_.address)) {
            if (!tracker_.has_chunk_to_request(piece, peer_.address, now_)) return std::nullopt;
        } else {
            const std::size_t places = InflightPiece::max_joined + (is_late(piece, entry) ? 1 : 0);
            if (entry.joined.size() >= places) return std::nullopt;
            tracker_.join_piece(piece, peer_.address);
        }
        platform::log_debug(chunk_tracker_log_target, "joined piece {} a stream is waiting on", piece);
        return PieceChoice{.piece = piece, .joined = entry.owner != peer_.address};
    }

    std::optional<PieceChoice> steal_oldest(net::Clock::time_point InflightPiece::*since,
                                            net::Clock::duration min_age) {
        std::optional<std::uint32_t> oldest;
        net::Clock::duration oldest_age{};
        for (const auto& [piece, entry] : tracker_.inflight_pieces()) {
            if (entry.owner == peer_.address || entry.verifying || !peer_.pieces.test(piece)) continue;
            const net::Clock::duration age = now_ - entry.*since;
            if (age <= oldest_age || age < min_age * steal_backoff(entry, peer_.address)) continue;
            oldest = piece;
            oldest_age = age;
        }
        if (!oldest || tracker_.is_being_written(*oldest)) return std::nullopt;
        return PieceChoice{.piece = *oldest,
                           .stolen_from = tracker_.steal_piece(*oldest, peer_.address, now_)};
    }

    // The file is not empty.
    std::array<PieceRange, 4> file_piece_candidates(std::size_t file_id,
                                                    std::span<const StreamPosition> streams) const {
        const TorrentFile& file = chunks_.info().files[file_id];
        const std::uint32_t first = file.first_piece;
        const std::uint32_t last = file.end_piece - 1;
        std::optional<std::uint32_t> reader;
        for (const StreamPosition& stream : streams) {
            if (stream.file_id != file_id) continue;
            reader = std::min(reader.value_or(last), chunks_.info().lengths.piece_at(stream.offset));
        }
        const std::uint32_t resume = reader.value_or(first);
        return {{{first, first + 1}, {last, last + 1}, {resume, last}, {first, resume}}};
    }

    std::optional<std::uint32_t> first_queued(PieceRange range) const {
        return first_in_both(chunks_.queue(), peer_.pieces, range);
    }

    PieceChoice reserve(std::uint32_t piece) {
        tracker_.reserve_fresh_piece(piece, peer_.address, now_);
        return {.piece = piece};
    }

    PieceTracker& tracker_;
    const ChunkTracker& chunks_;
    const PickingPeer& peer_;
    const net::Clock::time_point now_;
};

}  // namespace

PiecePicker::PiecePicker(const InfoDictionary& info)
    : file_priority_(info.files.size()), random_(platform::random_number<std::uint32_t>()) {
    std::iota(file_priority_.begin(), file_priority_.end(), std::size_t{0});
    std::ranges::sort(file_priority_, [&](std::size_t a, std::size_t b) {
        return info.files[a].relative_path < info.files[b].relative_path;
    });
}

std::optional<PieceChoice> PiecePicker::choose_next_piece(PieceTracker& tracker, const PickingPeer& peer,
                                                          std::span<const StreamPosition> streams,
                                                          net::Clock::time_point now) {
    const Lengths& lengths = tracker.chunks().info().lengths;
    std::vector<PieceRange> windows = stream_windows(streams, lengths);
    Pick pick(tracker, peer, now);
    if (auto choice = pick.join_urgent_piece(urgent_pieces(windows))) return choice;
    if (auto choice = pick.steal_slow_piece(eager_steal_factor)) return choice;
    std::ranges::shuffle(windows, random_);
    if (auto choice = pick.reserve_from_windows(urgent_parts(windows))) return choice;
    if (auto choice = pick.reserve_from_windows(last_pieces(streams, lengths))) return choice;
    if (auto choice = pick.reserve_from_windows(std::move(windows))) return choice;
    if (auto choice = pick.resume_half_requested_piece()) return choice;
    if (auto choice = pick.reserve_from_queue(file_priority_, streams)) return choice;
    if (auto choice = pick.continue_own_piece()) return choice;
    if (auto choice = pick.steal_slow_piece(last_resort_steal_factor)) return choice;
    return pick.steal_stalled_piece();
}

std::optional<PieceChoice> PiecePicker::choose_more_urgent_piece(PieceTracker& tracker,
                                                                 const PickingPeer& peer,
                                                                 std::uint32_t current,
                                                                 std::span<const StreamPosition> streams,
                                                                 net::Clock::time_point now) {
    const auto urgent = urgent_pieces(stream_windows(streams, tracker.chunks().info().lengths));
    if (std::ranges::find(urgent, current) != urgent.end()) return std::nullopt;
    return Pick(tracker, peer, now).take_unrequested_piece(urgent);
}

}  // namespace qv::engine
