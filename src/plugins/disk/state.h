// "state.json": the only record of which plugins are installed, and of what the viewer approved and granted.
// Read and change it through folders.h, which takes the locks.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/json_record.h"
#include "src/plugins/package/manifest.h"

namespace qv::plugins {

struct FileSource {
    std::string name;

    static constexpr std::string_view json_kind = "file";
    static constexpr JsonField json[] = {json_field<&FileSource::name>("name")};
};

// The files stay in the developer's folder, and may change without a new approval.
struct DevSource {
    std::string path;

    static constexpr std::string_view json_kind = "dev";
    static constexpr JsonField json[] = {json_field<&DevSource::path>("path")};
};

struct LinkSource {
    std::string url;

    static constexpr std::string_view json_kind = "link";
    static constexpr JsonField json[] = {json_field<&LinkSource::url>("url")};
};

// A download whose very files the catalogue lists.
struct CatalogSource {
    std::string url;

    static constexpr std::string_view json_kind = "catalog";
    static constexpr JsonField json[] = {json_field<&CatalogSource::url>("url")};
};

using Source = std::variant<FileSource, DevSource, LinkSource, CatalogSource>;

enum class PluginLevel { vm, process };

constexpr auto json_names(PluginLevel) {
    return json_enum<PluginLevel>({{"vm", PluginLevel::vm}, {"process", PluginLevel::process}});
}

using ListsByOrigin = std::map<std::string, std::vector<std::string>>;

struct Record {
    bool enabled = false;
    std::string approved;            // the digest of the files that the viewer approved
    std::vector<std::string> hosts;  // this and the next two: as that manifest had them
    bool user_hosts = false;
    std::vector<std::string> media_hosts;
    std::vector<Permission> permissions;
    PluginLevel level = PluginLevel::vm;
    std::optional<Source> source;
    std::vector<std::string> origins;  // granted by the viewer
    ListsByOrigin addresses;           // the private addresses granted with each, as origins
    ListsByOrigin pins;                // the SHA-256 of each accepted certificate
    std::vector<std::string> secrets;  // their names
    std::uint64_t vault = 0;           // keeps them and its cookies apart from another installation's

    bool holds(Permission permission) const;
    // Nothing unless the plugin runs from a developer's folder.
    std::optional<std::filesystem::path> developer_folder() const;
};

// What a removed plugin has left to be deleted.
struct Leaving {
    std::uint64_t generation = 0;  // tells this removal from a later one of the same id
    std::vector<std::string> secrets;
    std::uint64_t vault = 0;
};

// By plugin id. Keys are as the file has them, so not necessarily valid ids.
using Records = std::map<std::string, Record>;

struct State {
    Records plugins;
    std::map<std::string, Leaving> leaving;
};

// Null when there is none.
const Record* find_record(const Records& plugins, const std::string& id);

// Fails for a later format and for whatever this version does not know, so that neither is ever overwritten.
Result<State> read_state(const Json& value);
std::string write_state(const State& state);

// In place of a file that is not JSON at all, its copy is read: plugins without records would lose their
// stores, cookies and secrets. Only the holder of the StateLock may put the damaged file aside and a whole
// one in its place.
enum class BrokenFile { leave, put_aside };
Result<State> load_plugins_state(const std::filesystem::path& file, BrokenFile broken);
Result<> serialize_plugins_state(const State& state, const std::filesystem::path& file);
// Earlier versions write no copy, and a change can fail or be killed when only the copy has it.
Result<> renew_state_copy(const State& state, const std::filesystem::path& file);

// Differs when anything but the names of the secrets does. "none" for null.
std::string record_fingerprint(const Record* record);

// A random number for `vault` and `generation`, where 0 means none.
std::uint64_t random_nonzero();

}  // namespace qv::plugins
