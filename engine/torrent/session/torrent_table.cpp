#include "engine/torrent/session/torrent_table.h"

#include <fmt/core.h>

#include <algorithm>
#include <ranges>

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

bool has_record(const std::optional<JsonSessionPersistenceStore>& store, TorrentId id,
                const Id160& info_hash) {
    return store && store->records().contains(id) && store->records().at(id).info_hash == info_hash;
}

void warn_about_record(const JsonSessionPersistenceStore& store, const Error& error) {
    platform::log_warn(session_log_target, "error updating metadata storage={} error={}", store.description(),
                       error.message());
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

net::Task<std::shared_ptr<TorrentHandle>> TorrentTable::wait_for(Id160 info_hash) {
    for (;;) {
        auto joined = joined_.wait();
        if (auto torrent = find(info_hash)) co_return torrent;
        co_await joined;
    }
}

bool TorrentTable::is_closed() {
    const std::scoped_lock lock(records_mutex_);
    return records_.closed || session_.is_cancelled();
}

void TorrentTable::close() {
    const std::scoped_lock lock(records_mutex_);
    records_.closed = true;
}

net::Semaphore TorrentTable::turn_of(const Id160& info_hash) {
    return turns_.with([&](auto& turns) { return turns.try_emplace(info_hash, 1).first->second; });
}

std::vector<net::Semaphore> TorrentTable::turns() {
    return turns_.with([](const auto& turns) {
        const auto all = turns | std::views::values;
        return std::vector<net::Semaphore>(all.begin(), all.end());
    });
}

void TorrentTable::Editor::delete_record(const TorrentHandle& torrent) {
    const std::scoped_lock lock(table_.records_mutex_);
    auto& [store, next_id, closed] = table_.records_;
    if (closed || table_.session_.is_cancelled()) return;
    if (!has_record(store, torrent.id(), torrent.info_hash())) return;  // another torrent has taken the id
    if (const auto deleted = store->delete_torrent(torrent.id()); !deleted) {
        platform::log_error(session_log_target, "error deleting torrent from persistence database: {}",
                            deleted.error().message());
    } else {
        platform::log_debug(session_log_target, "deleted torrent from persistence database id={}",
                            torrent.id());
    }
}

std::optional<std::filesystem::path> TorrentTable::stored_folder(const Id160& info_hash) {
    const std::scoped_lock lock(records_mutex_);
    if (!records_.store) return std::nullopt;
    for (const auto& [id, record] : records_.store->records()) {
        if (record.info_hash == info_hash) return record.output_folder;
    }
    return std::nullopt;
}

std::vector<StoredTorrent> TorrentTable::read_stored_torrents() {
    const std::scoped_lock lock(records_mutex_);
    const auto& store = records_.store;
    std::vector<StoredTorrent> stored;
    if (!store) return stored;
    platform::log_info(session_log_target, "will use {} for session persistence", store->description());
    for (const auto& [id, record] : store->records()) {
        stored.push_back({id, record, store->read_torrent_bytes(record.info_hash)});
    }
    return stored;
}

bool TorrentTable::Editor::is_stored(TorrentId id, const Id160& info_hash) const {
    const std::scoped_lock lock(table_.records_mutex_);
    return has_record(table_.records_.store, id, info_hash);
}

Result<std::shared_ptr<TorrentHandle>> TorrentTable::Editor::insert(std::optional<TorrentId> requested,
                                                                    const MakeTorrent& make) {
    std::shared_ptr<TorrentHandle> torrent;  // after a failure it goes after the lock does
    const std::scoped_lock lock(table_.records_mutex_);
    auto& [store, next_id, closed] = table_.records_;
    if (closed || table_.session_.is_cancelled()) return fail(EngineError::session_destroyed);
    if (!requested) requested = store ? store->next_torrent_id() : next_id++;
    if (auto same_id = table_.find(*requested)) return same_id;
    torrent = make(*requested);
    if (store) {
        if (!torrent->shared().storage_factory->is_filesystem_storage()) {
            return fail("storages other than FilesystemStorageFactory are not supported",
                        ErrorKind::unsupported);
        }
        const auto stored =
            store->store_torrent(torrent->id(), record_of(*torrent), torrent->shared().torrent_bytes);
        // One that comes from the store keeps its record there, and can be watched on a full disk, too.
        if (!stored && !has_record(store, torrent->id(), torrent->info_hash())) return fail(stored.error());
        if (!stored) warn_about_record(*store, stored.error());
    }
    table_.torrents_.with([&](auto& torrents) { torrents.emplace(torrent->id(), torrent); });
    table_.joined_.notify_all();
    return torrent;
}

void TorrentTable::Editor::persist(const TorrentHandle& torrent) {
    const std::scoped_lock lock(table_.records_mutex_);
    auto& [store, next_id, closed] = table_.records_;
    if (!store || closed || table_.session_.is_cancelled()) return;
    if (table_.find(torrent.id()).get() != &torrent) return;
    if (const auto updated = store->update_torrent(torrent.id(), record_of(torrent)); !updated)
        warn_about_record(*store, updated.error());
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
    delete_record(*torrent);
    if (delete_files) {
        delete_torrent_files(torrent->info().files, *storage);
    } else {
        platform::log_debug(session_log_target, "not deleting files");
    }
    platform::log_info(session_log_target, "deleted torrent id={}", torrent->id());
    return {};
}

}  // namespace qv::engine
