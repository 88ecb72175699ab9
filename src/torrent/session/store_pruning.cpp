#include "src/torrent/session/store_pruning.h"

#include <algorithm>
#include <vector>

#include "base/json.h"
#include "engine/torrent/session_persistence/session_database.h"
#include "engine/torrent/session_persistence/store_files.h"
#include "engine/torrent/storage/file_ops.h"
#include "platform/file_lock.h"
#include "platform/files.h"
#include "platform/log.h"
#include "src/torrent/dirs/folder_names.h"
#include "src/torrent/dirs/kept_metainfo.h"
#include "src/torrent/dirs/roots.h"

namespace qv::torrent {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

void remove_if_present(const fs::path& file) {
    const auto removed = platform::remove_file(file);
    if (removed || removed.error().kind() == ErrorKind::not_found) return;
    platform::log_warn("torrent", "cannot delete {}: {}", file.filename().native(),
                       removed.error().message());
}

// What lies on a silent disk counts as present. Asking for the folder above costs one wait for each disk.
bool stored_torrent_data_present(const Json& record, std::chrono::milliseconds& link_patience,
                                 MissingDisk missing_disk) {
    const Json* folder = record.find("output_folder");
    if (!folder || !folder->is_text()) return true;
    const fs::path path = folder->text();
    const auto has_root = is_folder_in_time(path.parent_path(), short_disk_timeout);
    if (!has_root || (!*has_root && missing_disk == MissingDisk::comes_back)) return true;
    const auto present = is_folder_in_time(path, link_patience);  // it may be a link to another disk
    if (!present) link_patience = 20ms;                           // many may be links to the same one
    return present.value_or(true);
}

// Whether the folder was deleted. It may also have a new title, or be a link to a disk that is away; and
// where nothing else lies, its own disk may be.
bool is_deleted(const Json& record, const Id160& info_hash) {
    const fs::path folder = record.find("output_folder")->text();
    const auto others = platform::readable_entries(folder.parent_path());
    const auto has_hash = [&](const platform::FolderEntry& entry) {
        return info_hash_folder_name(entry.name()) == info_hash;
    };
    return !others.empty() && std::ranges::none_of(others, has_hash);
}

// Takes them out of the store's document.
std::vector<Json> take_records_without_data(Json& document, MissingDisk missing_disk) {
    Json* torrents = document.is_object() ? document.object().find("torrents") : nullptr;
    if (!torrents || !torrents->is_object()) return {};
    std::chrono::milliseconds link_patience = short_disk_timeout;
    JsonObject kept;
    std::vector<Json> dropped;
    for (auto& [key, record] : torrents->object()) {
        if (stored_torrent_data_present(record, link_patience, missing_disk)) {
            kept.append(key, std::move(record));
        } else {
            dropped.push_back(std::move(record));
        }
    }
    *torrents = std::move(kept);
    return dropped;
}

fs::path broken_sibling(const fs::path& file) { return file.native() + ".broken"; }

// With a store that it cannot read the engine starts no session, and no torrent would ever play again.
void set_aside(const fs::path& file) {
    if (const auto moved = platform::rename_path(file, broken_sibling(file)); !moved) {
        platform::log_warn("torrent", "the session store cannot be set aside: {}", moved.error().message());
    }
}

bool rewrite_store(const fs::path& file, const Json& document) {
    const fs::path sibling = file.native() + ".pruning";
    if (platform::replace_file(sibling, write_json(document), {.access = platform::Access::owner_only}) &&
        platform::rename_path(sibling, file)) {
        return true;
    }
    platform::log_line("[torrent] could not rewrite the session store");
    remove_if_present(sibling);
    return false;
}

}  // namespace

fs::path session_store_folder(const fs::path& default_dir) { return default_dir / ".session"; }
fs::path session_store_lock(const fs::path& store_folder) { return store_folder / ".lock"; }

void prune_session_store(const fs::path& store_folder, MissingDisk missing_disk) {
    const fs::path file = engine::session_file_path(store_folder);
    const auto text = platform::read_file(file);
    if (!text) return;
    if (const auto readable = engine::parse_session_database(*text); !readable) {
        platform::log_line("[torrent] the session store is set aside: {}", readable.error().message());
        set_aside(file);
        return;
    }
    remove_if_present(broken_sibling(file));  // it would go on naming torrents that the viewer deletes
    Json document = parse_json(*text).value();
    const std::vector<Json> dropped = take_records_without_data(document, missing_disk);
    if (dropped.empty() || !rewrite_store(file, document)) return;
    for (const Json& record : dropped) {
        const Json* stored = record.find("info_hash");
        const auto info_hash = stored && stored->is_text() ? Id160::from_hex(stored->text()) : std::nullopt;
        if (!info_hash) continue;
        remove_if_present(engine::torrent_file_path(store_folder, *info_hash));
        forget_stored_pieces(store_folder, *info_hash);
        if (is_deleted(record, *info_hash))
            remove_if_present(torrent_sidecar_path(store_folder.parent_path(), *info_hash));
    }
    platform::log_line("[torrent] dropped {} torrent(s) from the session store: the data is gone",
                       dropped.size());
}

void prune_free_session_store(const fs::path& store_folder) {
    const auto lock = platform::FileLock::try_exclusive(session_store_lock(store_folder));
    if (lock) prune_session_store(store_folder, MissingDisk::comes_back);
}

void forget_stored_pieces(const fs::path& store_folder, const Id160& info_hash) {
    remove_if_present(engine::bitfield_file_path(store_folder, info_hash));
}

void store_pieces(const fs::path& store_folder, const engine::TorrentShared& torrent,
                  const engine::Bitfield& have) {
    const fs::path file = engine::bitfield_file_path(store_folder, torrent.info->info_hash);
    if (platform::read_file(file) == ByteView(have.bytes()).text()) return;
    auto stored = engine::sync_pieces(*torrent.info, torrent.options.output_folder, have);
    if (stored) stored = engine::write_store_file(file, have.bytes());
    if (!stored) {
        platform::log_warn("torrent", "the latest pieces are not recorded: {}", stored.error().message());
    }
}

}  // namespace qv::torrent
