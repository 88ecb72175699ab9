#include "engine/torrent/session_persistence/session_store.h"

#include <fmt/core.h>

#include "base/text.h"
#include "engine/torrent/session_persistence/store_files.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/open_file.h"

namespace qv::engine {
namespace {

void warn_about_file(std::string_view problem, const Error& error, const std::filesystem::path& path) {
    platform::log_warn(store_log_target, "{} error={} filename={}", problem, error.message(),
                       qv::quoted(path.native()));
}

void remove_store_file(const std::filesystem::path& path) {
    if (const auto removed = platform::remove_file(path); !removed) {
        warn_about_file("error removing", removed.error(), path);
    } else {
        platform::log_debug(store_log_target, "removed filename={}", qv::quoted(path.native()));
    }
}

}  // namespace

Result<JsonSessionPersistenceStore> JsonSessionPersistenceStore::open(const std::filesystem::path& folder) {
    QV_TRY(with_context(
        platform::create_folders(folder),
        fmt::format("couldn't create directory {} for session storage", qv::quoted(folder.native()))));
    const auto path = session_file_path(folder);
    const auto json = platform::read_file(path);
    if (!json && json.error().kind() == ErrorKind::not_found) return JsonSessionPersistenceStore(folder, {});
    if (!json)
        return fail(json.error().with_context("error opening session file " + qv::quoted(path.native())));
    QV_TRY(auto records, with_context(parse_session_database(*json), "error deserializing session database"));
    return JsonSessionPersistenceStore(folder, std::move(records));
}

std::string JsonSessionPersistenceStore::description() const {
    return "JSON database: " + qv::quoted(folder_.native());
}

std::size_t JsonSessionPersistenceStore::next_torrent_id() const {
    return records_.empty() ? 0 : records_.rbegin()->first + 1;
}

Result<> JsonSessionPersistenceStore::store_torrent(std::size_t id, SerializedTorrent record,
                                                    ByteView torrent_bytes) {
    const Id160 info_hash = record.info_hash;
    if (!torrent_bytes.empty()) write_torrent_bytes(info_hash, torrent_bytes);

    // A record with this info hash under another id is one that could not be restored. Were it kept, it would
    // bring the torrent back after its deletion.
    SessionDatabase before = records_;
    const bool was_known =
        std::erase_if(records_, [&](const auto& entry) { return entry.second.info_hash == info_hash; }) > 0;
    auto stored = update_torrent(id, std::move(record));
    if (!stored) {
        records_ = std::move(before);
        if (!was_known && !torrent_bytes.empty()) remove_store_file(torrent_file_path(folder_, info_hash));
    }
    return stored;
}

Result<> JsonSessionPersistenceStore::update_torrent(std::size_t id, SerializedTorrent record) {
    records_.insert_or_assign(id, std::move(record));
    return store_session_database();
}

Result<> JsonSessionPersistenceStore::delete_torrent(std::size_t id) {
    platform::log_debug(store_log_target, "attempting to delete id={}", id);
    const auto removed = records_.extract(id);
    if (!removed)
        return fail(fmt::format("error deleting: didn't find torrent id={}", id), ErrorKind::not_found);
    platform::log_debug(store_log_target, "deleted from in-memory db, flushing id={}", id);
    QV_TRY(store_session_database());
    remove_store_file(torrent_file_path(folder_, removed.mapped().info_hash));
    remove_store_file(bitfield_file_path(folder_, removed.mapped().info_hash));
    return {};
}

Bytes JsonSessionPersistenceStore::read_torrent_bytes(const Id160& info_hash) const {
    const auto path = torrent_file_path(folder_, info_hash);
    const auto content = platform::read_file(path);
    if (content) return {content->begin(), content->end()};
    const bool opens = platform::File::open(path, platform::OpenFor::reading).has_value();
    warn_about_file(opens ? "error reading torrent bytes file" : "error opening torrent bytes file",
                    content.error(), path);
    return {};
}

void JsonSessionPersistenceStore::write_torrent_bytes(const Id160& info_hash, ByteView bytes) const {
    const auto path = torrent_file_path(folder_, info_hash);
    if (const auto present = platform::read_file(path, bytes.size()); present && *present == bytes.text())
        return;
    if (const auto written = write_store_file(path, bytes); !written) {
        warn_about_file("error writing torrent bytes", written.error(), path);
    }
}

Result<> JsonSessionPersistenceStore::store_session_database() {
    if (records_ == written_) return {};
    QV_TRY(const std::string json, with_context(serialize_session_database(records_), "error serializing"));
    const auto path = session_file_path(folder_);
    QV_TRY(write_store_file(path, json));
    platform::log_trace(store_log_target, "wrote persistence filename={}", qv::quoted(path.native()));
    written_ = records_;
    return {};
}

}  // namespace qv::engine
