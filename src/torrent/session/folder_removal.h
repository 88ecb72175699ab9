// Deletes and moves torrents' folders. Each torrent leaves the session first, and no add runs meanwhile. A
// link is never entered. Sizes are the bytes freed on the disk.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "src/torrent/session/torrent_module.h"

namespace qv::torrent {

// The folder and all that names the torrent: its kept metainfo and its record in the session store. Fails
// with "bad folder" for a path with "..", unless that is how the root was named, and with "not a torrent
// folder" unless path_within_roots holds.
net::Task<Result<std::uint64_t>> forget_torrent_folder(std::shared_ptr<TorrentModuleState> module,
                                                       std::string path);

// The files of these names, at any depth of such a folder.
net::Task<Result<std::uint64_t>> forget_torrent_files(std::shared_ptr<TorrentModuleState> module,
                                                      std::string path, std::vector<std::string> names);

// Hands a torrent's folder to another torrent, such as a later edition of the same season. Fails with "bad
// hash", "nothing to move" or "target exists".
net::Task<Result<>> relocate_torrent(std::shared_ptr<TorrentModuleState> module, std::string old_hash,
                                     std::string new_hash);

// The same for all folders but those of open torrents, and the files that lie in the default folder itself;
// the roots file is among them. What cannot be deleted is left and not counted; a root that still holds a
// torrent's folder is searched as before.
net::Task<Result<std::uint64_t>> clear_torrent_cache(std::shared_ptr<TorrentModuleState> module);

}  // namespace qv::torrent
