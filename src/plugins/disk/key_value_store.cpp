#include "src/plugins/disk/key_value_store.h"

#include <fmt/core.h>

#include <chrono>
#include <set>

#include "platform/clock.h"
#include "platform/log.h"
#include "src/plugins/disk/primitives.h"
#include "src/plugins/package/value_rules.h"

namespace qv::plugins {
namespace {

using Entries = PluginStore::Entries;
using Values = std::map<std::string, std::string>;

constexpr std::size_t max_name_bytes = 128;
constexpr std::size_t max_local_bytes = 1024 * 1024;
constexpr std::size_t max_synced_bytes = 64 * 1024;
constexpr std::size_t max_names = 4096;
constexpr std::size_t max_tombstones = 256;

Result<Entries> parse_entries(std::string_view text, StoreKind kind) {
    if (kind == StoreKind::synced) return read_json<Entries>(text);
    QV_TRY(Values values, read_json<Values>(text));
    Entries entries;
    for (auto& [name, value] : values) entries[name].value = std::move(value);
    return entries;
}

Result<Entries> read_plugin_store_file(const std::filesystem::path& file, StoreKind kind) {
    QV_TRY(const auto text, with_context(read_file_with_retry(file), "reading the plugin's store"));
    if (!text) return Entries();
    auto entries = parse_entries(*text, kind);
    if (entries) return entries;
    platform::log_line("[plugins] a store was not readable and begins empty: {}", entries.error().message());
    QV_TRY(
        with_context(put_broken_file_aside(file), "the plugin's store is broken and could not be put aside"));
    return Entries();
}

}  // namespace

Result<PluginStore> PluginStore::open(const PluginFolders& folders, const PluginCopy& caller,
                                      StoreKind kind) {
    const bool synced = kind == StoreKind::synced;
    QV_TRY(StateLock lock, lock_plugins_state(folders));
    QV_TRY(refuse_replaced_plugin_call(caller, lock.state.plugins,
                                       synced ? Permission::storage_synced : Permission::storage));
    QV_TRY(check_plugin_id(caller.id));
    std::filesystem::path file = folders.data / caller.id / (synced ? "synced.json" : "storage.json");
    QV_TRY(Entries entries, read_plugin_store_file(file, kind));
    return PluginStore(std::move(lock), std::move(file), kind, std::move(entries));
}

std::optional<std::string> PluginStore::get(const std::string& name) const {
    const auto found = entries_.find(name);
    return found == entries_.end() ? std::nullopt : found->second.value;
}

Values PluginStore::live_entries() const {
    Values values;
    for (const auto& [name, entry] : entries_) {
        if (entry.value) values.emplace_hint(values.end(), name, *entry.value);
    }
    return values;
}

Result<> PluginStore::set(const std::string& name, std::string value) {
    if (name.empty() || name.size() > max_name_bytes || has_control_character(name)) {
        return fail(
            fmt::format("a name in a store has 1 to {} bytes and no control characters", max_name_bytes));
    }
    QV_TRY(check_capacity(name, value));
    entries_[name] = {std::move(value), static_cast<std::uint64_t>(platform::unix_ms())};
    return write();
}

Result<> PluginStore::remove(const std::string& name) {
    if (get(name)) entries_[name] = {std::nullopt, static_cast<std::uint64_t>(platform::unix_ms())};
    drop_oldest_tombstones();
    return write();
}

Result<> PluginStore::check_capacity(const std::string& name, const std::string& value) const {
    std::size_t bytes = name.size() + value.size();
    std::size_t names = 1;
    for (const auto& [other, entry] : entries_) {
        if (!entry.value || other == name) continue;
        bytes += other.size() + entry.value->size();
        ++names;
    }
    const std::size_t max_bytes = kind_ == StoreKind::synced ? max_synced_bytes : max_local_bytes;
    if (bytes > max_bytes)
        return fail(fmt::format("the plugin's store is full: it holds {} KiB", max_bytes / 1024));
    if (names > max_names)
        return fail(fmt::format("the plugin's store is full: it holds {} names", max_names));
    return {};
}

void PluginStore::drop_oldest_tombstones() {
    std::set<std::pair<std::uint64_t, std::string>> tombstones;
    for (const auto& [name, entry] : entries_) {
        if (!entry.value) tombstones.emplace(entry.at, name);
    }
    while (tombstones.size() > max_tombstones) {
        entries_.erase(tombstones.begin()->second);
        tombstones.erase(tombstones.begin());
    }
}

Result<> PluginStore::write() const {
    const Json content = kind_ == StoreKind::synced ? to_json(entries_) : to_json(live_entries());
    return with_context(write_file_atomically(file_, write_json(content)), "writing the plugin's store");
}

}  // namespace qv::plugins
