// What a torrent has of one of its files. An index beyond its files counts as a file of which it has nothing.
// None of these waits; any thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/json_record.h"
#include "engine/torrent/formats/bitfield.h"
#include "engine/torrent/formats/metainfo.h"

namespace qv::engine {
class TorrentHandle;
}

namespace qv::torrent {

// Never true of an empty file.
bool is_torrent_file_complete(const engine::TorrentHandle& torrent, std::uint64_t index);

// Where the engine writes it. The index must be valid.
std::filesystem::path torrent_file_path(const engine::TorrentHandle& torrent, std::uint64_t index);

// The bytes [start, end) of a file.
struct ByteRange {
    std::uint64_t start = 0;
    std::uint64_t end = 0;
    auto operator<=>(const ByteRange&) const = default;
};

// The parts of the file whose pieces are in `have`: ascending, and none touches the next.
std::vector<ByteRange> downloaded_ranges(const engine::InfoDictionary& info, const engine::Bitfield& have,
                                         std::uint64_t index);

// The same of a torrent as it is now, as fractions of the file's length.
std::vector<std::pair<double, double>> buffered_fractions(const engine::TorrentHandle& torrent,
                                                          std::uint64_t index);

struct TorrentStatus {
    std::string state = "gone";  // when it is not open; else the engine's word
    std::optional<std::string> error;
    std::uint32_t peers = 0;
    std::uint32_t peers_seen = 0;
    double down_bps = 0;  // bytes per second
    double up_bps = 0;
    std::uint64_t file_done = 0;
    std::uint64_t file_size = 0;
    std::uint64_t total_done = 0;  // of all selected files
    std::uint64_t total_size = 0;

    static constexpr JsonField json[] = {
        json_field<&TorrentStatus::state>("state"),
        json_field<&TorrentStatus::error>("error"),
        json_field<&TorrentStatus::peers>("peers"),
        json_field<&TorrentStatus::peers_seen>("peers_seen"),
        json_field<&TorrentStatus::down_bps>("down_bps"),
        json_field<&TorrentStatus::up_bps>("up_bps"),
        json_field<&TorrentStatus::file_done>("file_done"),
        json_field<&TorrentStatus::file_size>("file_size"),
        json_field<&TorrentStatus::total_done>("total_done"),
        json_field<&TorrentStatus::total_size>("total_size"),
    };
};

TorrentStatus torrent_status(const engine::TorrentHandle& torrent, std::uint64_t index);

}  // namespace qv::torrent
