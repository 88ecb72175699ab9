// Deleting what a torrent has put on the disk.
#pragma once

#include <span>

#include "engine/torrent/formats/metainfo.h"
#include "engine/torrent/storage/torrent_storage.h"

namespace qv::engine {

// Deletes the files, then those of their folders that are empty now; the output folder itself stays. A
// failure is logged and the rest is still tried. Blocks on the disk.
void delete_torrent_files(std::span<const TorrentFile> files, TorrentStorage& storage);

}  // namespace qv::engine
