// Keeps the engine's store true to the disk where the engine cannot: before and after a session, without one,
// and at the end of the process. All of it blocks.
#pragma once

#include <filesystem>

#include "engine/primitives/id160.h"
#include "engine/torrent/formats/bitfield.h"
#include "engine/torrent/torrent_state/torrent_shared.h"

namespace qv::torrent {

std::filesystem::path session_store_folder(const std::filesystem::path& default_dir);
// Whoever holds it exclusively may change the store.
std::filesystem::path session_store_lock(const std::filesystem::path& store_folder);

// Drops the torrents whose folder has gone, which the engine would otherwise create again, and the metainfo
// of those that somebody has deleted (kept_metainfo.h). A store that cannot be rewritten stays as it is. A
// damaged one becomes "session.json.broken" until the next pruning, and a new one begins: what has arrived of
// each torrent is known from its other files.
//
// Where the folder above has gone as well, the disk may only be unplugged. A session would still create it
// again, so its start drops those torrents, too.
enum class MissingDisk { comes_back, is_gone };
void prune_session_store(const std::filesystem::path& store_folder,
                         MissingDisk missing_disk = MissingDisk::comes_back);

// The same, unless a session has the store, which is pruned again when that ends.
void prune_free_session_store(const std::filesystem::path& store_folder);

// Makes the next session check the torrent's files, instead of trusting its record of their pieces.
void forget_stored_pieces(const std::filesystem::path& store_folder, const Id160& info_hash);

// Writes that record now. The engine writes it in the background, for which an ending process does not wait.
void store_pieces(const std::filesystem::path& store_folder, const engine::TorrentShared& torrent,
                  const engine::Bitfield& have);

}  // namespace qv::torrent
