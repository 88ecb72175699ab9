#include "engine/torrent/session/torrent_table.h"

#include <fmt/core.h>

#include <algorithm>

#include "engine/torrent/session/session_log.h"
#include "engine/torrent/storage/delete_torrent_files.h"

namespace qv::engine {
namespace {

SerializedTorrent record_of(const TorrentHandle& torrent) {
    SerializedTorrent record{.info_hash = torrent.info_hash(),
                             .trackers = torrent.shared().trackers,
                             .output_folder = torrent.shared().options.output_folder.native(),
                             .only_files = torrent.only_files(),
                             .is_paused = torrent.is_paused()};
    std::ranges::sort(record.trackers);
    return record;
}

void delete_record(JsonSessionPersistenceStore& store, TorrentId id) {
    if (const auto deleted = store.delete_torrent(id); !deleted) {
        platform::log_error(session_log_target, "error deleting torrent from persistence database: {}",
                            deleted.error().message());
    } else {
        platform::log_debug(session_log_target, "deleted torrent from persistence database id={}", id);
    }
}

}  // namespace

std::shared_ptr<TorrentHandle> TorrentTable::find(const TorrentIdOrInfoHash& reference) {
    return torrents_.with([&](const auto& torrents) -> std::shared_ptr<TorrentHandle> {
        const auto* hash = std::get_if<Id160>(&reference);
        const auto found =
            hash ? std::ranges::find(torrents, *hash,
                                     [](const auto& entry) { return entry.second->info_hash(); })
                 : torrents.find(std::get<TorrentId>(reference));
        return found == torrents.end() ? nullptr : found->second;
    });
}

std::vector<std::shared_ptr<TorrentHandle>> TorrentTable::all() {
    std::vector<std::shared_ptr<TorrentHandle>> handles;
    torrents_.with([&](const auto& torrents) {
        for (const auto& [id, torrent] : torrents) handles.push_back(torrent);
    });
    return handles;
}

TorrentId TorrentTable::Editor::draw_id() {
    return table_.store_ ? table_.store_->next_torrent_id() : table_.next_id_++;
}

Result<> TorrentTable::Editor::insert(const std::shared_ptr<TorrentHandle>& torrent) {
    if (table_.store_) {
        if (!torrent->shared().storage_factory->is_filesystem_storage()) {
            return fail("storages other than FilesystemStorageFactory are not supported",
                        ErrorKind::unsupported);
        }
        QV_TRY(table_.store_->store_torrent(torrent->id(), record_of(*torrent),
                                            torrent->shared().torrent_bytes));
    }
    table_.torrents_.with([&](auto& torrents) { torrents.emplace(torrent->id(), torrent); });
    return {};
}

void TorrentTable::Editor::persist(const TorrentHandle& torrent) {
    if (!table_.store_ || table_.find(torrent.id()).get() != &torrent) return;
    if (const auto updated = table_.store_->update_torrent(torrent.id(), record_of(torrent)); !updated) {
        platform::log_warn(session_log_target, "error updating metadata storage={} error={}",
                           table_.store_->description(), updated.error().message());
    }
}

Result<> TorrentTable::Editor::remove(const TorrentIdOrInfoHash& reference, bool delete_files) {
    const auto torrent = table_.find(reference);
    if (!torrent) {
        const auto* id = std::get_if<TorrentId>(&reference);
        return fail(id ? fmt::format("torrent with id {} did not exist", *id) : "no such torrent in db",
                    ErrorKind::not_found);
    }
    table_.torrents_.with([&](auto& torrents) { torrents.erase(torrent->id()); });
    const auto storage = torrent->remove();
    if (table_.store_) delete_record(*table_.store_, torrent->id());
    if (delete_files) {
        delete_torrent_files(torrent->info().files, *storage);
    } else {
        platform::log_debug(session_log_target, "not deleting files");
    }
    platform::log_info(session_log_target, "deleted torrent id={}", torrent->id());
    return {};
}

}  // namespace qv::engine
