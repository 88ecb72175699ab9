// A plugin's two stores of texts by name: "storage.json", and the smaller "synced.json", which also keeps
// when each name was set or removed.
//
//     QV_TRY(auto store, PluginStore::open(folders, caller, StoreKind::local));
//     QV_TRY(store.set("volume", "80"));
//
// An open store holds the StateLock, so it lives for one command. Every change is on the disk when it
// returns.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "src/plugins/disk/lookup.h"

namespace qv::plugins {

enum class StoreKind { local, synced };

class PluginStore {
public:
    struct Entry {
        std::optional<std::string> value;  // nothing: a tombstone
        std::uint64_t at = 0;              // milliseconds since 1970

        static constexpr bool json_or_array = true;
        static constexpr JsonField json[] = {json_field<&Entry::value>("value"),
                                             json_field<&Entry::at>("at")};
    };
    using Entries = std::map<std::string, Entry>;

    // Fails unless the caller holds this store's permission. A broken file is put aside and reads as empty.
    static Result<PluginStore> open(const PluginFolders& folders, const PluginCopy& caller, StoreKind kind);

    std::optional<std::string> get(const std::string& name) const;
    std::map<std::string, std::string> live_entries() const;
    Result<> set(const std::string& name, std::string value);
    Result<> remove(const std::string& name);

private:
    PluginStore(StateLock lock, std::filesystem::path file, StoreKind kind, Entries entries)
        : lock_(std::move(lock)), file_(std::move(file)), kind_(kind), entries_(std::move(entries)) {}

    Result<> check_capacity(const std::string& name, const std::string& value) const;
    void drop_oldest_tombstones();
    Result<> write() const;

    StateLock lock_;
    std::filesystem::path file_;
    StoreKind kind_;
    Entries entries_;
};

}  // namespace qv::plugins
