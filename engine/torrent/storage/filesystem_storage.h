// The engine's default storage: one sparse file under the output folder for each file of the torrent, opened
// once and kept open. capped_file_storage.h suits programs that hold torrents of many files.
#pragma once

#include "engine/torrent/storage/torrent_storage.h"

namespace qv::engine {

class FilesystemStorageFactory final : public StorageFactory {
public:
    std::shared_ptr<TorrentStorage> create(std::filesystem::path output_folder) const override;
    bool is_filesystem_storage() const override { return true; }
};

}  // namespace qv::engine
