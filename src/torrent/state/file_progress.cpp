#include "src/torrent/state/file_progress.h"

#include <algorithm>

#include "engine/torrent/torrent_state/torrent_handle.h"

namespace qv::torrent {

bool is_torrent_file_complete(const engine::TorrentHandle& torrent, std::uint64_t index) {
    const TorrentStatus status = torrent_status(torrent, index);
    return status.file_size > 0 && status.file_done >= status.file_size;
}

std::filesystem::path torrent_file_path(const engine::TorrentHandle& torrent, std::uint64_t index) {
    return torrent.shared().options.output_folder / torrent.info().files.at(index).relative_path;
}

std::vector<ByteRange> downloaded_ranges(const engine::InfoDictionary& info, const engine::Bitfield& have,
                                         std::uint64_t index) {
    if (index >= info.files.size()) return {};
    const engine::TorrentFile& file = info.files[index];
    const auto piece_start = [&](std::uint32_t piece) {
        return std::clamp(info.lengths.piece_offset(piece), file.offset, file.offset + file.length) -
               file.offset;
    };
    std::vector<ByteRange> ranges;
    for (std::uint32_t piece = file.first_piece; piece < file.end_piece; ++piece) {
        if (!have.test(piece)) continue;
        if (ranges.empty() || ranges.back().end != piece_start(piece)) ranges.push_back({piece_start(piece)});
        ranges.back().end = piece_start(piece + 1);
    }
    return ranges;
}

std::vector<std::pair<double, double>> buffered_fractions(const engine::TorrentHandle& torrent,
                                                          std::uint64_t index) {
    const auto have = torrent.torrent_have_bitfield().value_or(engine::Bitfield());
    std::vector<std::pair<double, double>> fractions;
    for (const ByteRange& range : downloaded_ranges(torrent.info(), have, index)) {
        const auto length = static_cast<double>(torrent.info().files[index].length);
        fractions.emplace_back(static_cast<double>(range.start) / length,
                               static_cast<double>(range.end) / length);
    }
    return fractions;
}

TorrentStatus torrent_status(const engine::TorrentHandle& torrent, std::uint64_t index) {
    constexpr double mebibyte = 1 << 20;
    const engine::TorrentStatsSnapshot stats = torrent.torrent_stats_snapshot();
    const auto& files = torrent.info().files;
    TorrentStatus status{.state = std::string(state_text(stats.state)),
                         .error = stats.error,
                         .file_done = index < stats.file_progress.size() ? stats.file_progress[index] : 0,
                         .file_size = index < files.size() ? files[index].length : 0,
                         .total_done = stats.progress_bytes,
                         .total_size = stats.total_bytes};
    if (stats.live) {
        status.peers = stats.live->peer_counts.live;
        status.peers_seen = stats.live->peer_counts.seen;
        status.down_bps = stats.live->download_speed_mib * mebibyte;
        status.up_bps = stats.live->upload_speed_mib * mebibyte;
    }
    return status;
}

}  // namespace qv::torrent
