// What lies in the download roots. Blocks on the disk; any thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/json_record.h"
#include "src/torrent/dirs/roots.h"

namespace qv::torrent {

// Every folder for which path_within_roots holds, root by root.
std::vector<std::filesystem::path> find_torrent_folders(const TorrentRoots& roots);

struct TorrentFolderRow {
    std::string folder;  // its name
    std::string path;
    std::optional<std::string> info_hash;
    std::uint64_t size = 0;           // on the disk
    std::optional<std::string> name;  // from the kept metainfo, else from the folder's name

    static constexpr JsonField json[] = {
        json_field<&TorrentFolderRow::folder>("folder"),       json_field<&TorrentFolderRow::path>("path"),
        json_field<&TorrentFolderRow::info_hash>("info_hash"), json_field<&TorrentFolderRow::size>("size"),
        json_field<&TorrentFolderRow::name>("name"),
    };
};

// Largest first; equal ones in the order in which they were found.
Result<std::vector<TorrentFolderRow>> list_torrent_folders(const std::filesystem::path& default_dir);

}  // namespace qv::torrent
