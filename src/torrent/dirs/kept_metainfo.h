// The copy of each torrent's .torrent file that the player keeps, as ".meta/HASH.torrent" in the default
// folder. With it a magnet link starts without asking peers, and a torrent's title and files are known
// without a session. Everything that takes a folder blocks; any thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "base/bytes.h"
#include "base/json_record.h"
#include "base/result.h"
#include "engine/torrent/formats/metainfo.h"

namespace qv::torrent {

inline constexpr std::uint64_t max_torrent_file_size = std::uint64_t{32} << 20;

// A .torrent file, as received and as read.
struct TorrentDocument {
    static Result<TorrentDocument> parse(Bytes bytes);

    const Id160& info_hash() const { return metainfo.info->info_hash; }
    // The torrent's name, trimmed; nothing when that leaves none.
    std::optional<std::string> title() const;

    Bytes bytes;
    engine::Metainfo metainfo;
};

std::filesystem::path torrent_sidecar_path(const std::filesystem::path& default_dir, const Id160& info_hash);

// A copy that is damaged, or another torrent's, fails with ErrorKind::invalid_input.
Result<TorrentDocument> read_kept_metainfo(const std::filesystem::path& default_dir, const Id160& info_hash);

// Replaces an earlier copy, whole or not at all.
Result<> keep_metainfo(const std::filesystem::path& default_dir, const TorrentDocument& document);

struct DownloadedTorrent {
    std::string info_hash;
    std::optional<std::string> name;

    static constexpr JsonField json[] = {
        json_field<&DownloadedTorrent::info_hash>("info_hash"),
        json_field<&DownloadedTorrent::name>("name"),
    };
};

// Keeps a .torrent file from a feed or an indexer, so that its info hash is enough to add it. Other bytes
// fail with "not_torrent".
Result<DownloadedTorrent> parse_downloaded_torrent(const std::filesystem::path& default_dir, Bytes bytes);

}  // namespace qv::torrent
