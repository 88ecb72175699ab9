// What a torrent reports about itself, as plain values.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/torrent/peer_connection/stream_connector.h"

namespace qv::engine {

enum class TorrentStateKind : std::uint8_t { initializing, paused, live, error };

constexpr std::string_view state_text(TorrentStateKind state) {
    constexpr std::array<std::string_view, 4> texts{"initializing", "paused", "live", "error"};
    return texts[static_cast<std::size_t>(state)];
}

// The known peers by their state; each is in one of queued, connecting, live, dead and not_needed.
struct PeerCounts {
    std::uint32_t queued = 0;
    std::uint32_t connecting = 0;
    std::uint32_t live = 0;
    std::array<std::uint32_t, connection_kind_count> live_by_kind{};  // indexed by ConnectionKind
    std::uint32_t seen = 0;                                           // ever
    std::uint32_t dead = 0;
    std::uint32_t not_needed = 0;
    std::uint32_t steals = 0;  // pieces taken away from slow peers

    bool operator==(const PeerCounts&) const = default;
};

// Counted since the torrent last went live.
struct LiveStatsSnapshot {
    std::chrono::nanoseconds age{};  // since then
    std::uint64_t verified_bytes = 0;
    std::uint64_t fetched_bytes = 0;  // verified or not
    std::uint64_t uploaded_bytes = 0;
    std::uint64_t verified_pieces = 0;
    std::uint64_t total_piece_download_ms = 0;  // from each piece's reservation to its last chunk
    PeerCounts peer_counts;
    std::optional<std::chrono::duration<double>> average_piece_download_time;
    double download_speed_mib = 0;  // per second
    double upload_speed_mib = 0;
    std::optional<std::chrono::milliseconds> time_remaining;
};

struct TorrentStatsSnapshot {
    TorrentStateKind state = TorrentStateKind::initializing;
    bool initializing_paused = false;
    std::optional<std::string> error;
    // The verified bytes of each file; empty unless the torrent is paused or live.
    std::vector<std::uint64_t> file_progress;
    // Of the selected pieces. While initializing: the bytes checked, of the whole content.
    std::uint64_t progress_bytes = 0;
    std::uint64_t total_bytes = 0;
    // Verified, and since the torrent last went live: these stay over a pause.
    std::uint64_t downloaded_bytes = 0;
    std::uint64_t uploaded_bytes = 0;
    bool finished = false;  // every selected piece is there
    std::optional<LiveStatsSnapshot> live;
};

}  // namespace qv::engine
