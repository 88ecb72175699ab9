// Plugins as the interface sees them: their files as they are now, beside what the viewer approved.
// Whatever takes the folders blocks on the disk.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "src/plugins/disk/folders.h"
#include "src/plugins/package/package.h"

namespace qv::plugins {

struct PermissionRow {
    Permission name = Permission::net;
    std::optional<std::string> reason;
    bool optional = false;
    bool granted = false;

    static constexpr JsonField json[] = {
        json_field<&PermissionRow::name>("name"),
        json_field<&PermissionRow::reason>("reason", json_leave_out),
        json_field<&PermissionRow::optional>("optional"),
        json_field<&PermissionRow::granted>("granted"),
    };
};

struct PluginListEntry {
    Manifest manifest;
    std::vector<PermissionRow> permissions;
    std::map<std::string, PluginLabels> labels;
    std::string hash;       // of the files
    bool approved = false;  // whether they are those that the viewer approved
    bool enabled = false;   // never while they are not
    Record record;          // an empty one for a plugin that is not installed
    std::vector<std::string> fetch;
    std::optional<std::string> error;  // why the files cannot be read
};

// `record` is null for a plugin that is not installed, here and below.
PluginListEntry build_plugin_list_entry(const PluginPackage& package, const Record* record);

// Whether the record approves exactly this package, which has this digest.
bool is_approved(const Record& record, const PluginPackage& package, const std::string& digest);

// From the plugins folder, or from the developer's.
Result<PluginPackage> read_installed_package(const PluginFolders& folders, const std::string& id,
                                             const Record* record);

// Files that cannot be read yield an entry with `error`.
PluginListEntry describe_installed_plugin(const PluginFolders& folders, const std::string& id,
                                          const Record* record);

// Every plugin that has a record or a folder, by id. Where one looks changed, waits until the deadline for
// another window that may be updating it.
Result<std::vector<PluginListEntry>> list_plugins(const PluginFolders& folders,
                                                  platform::Deadline deadline = std::chrono::seconds(1));

}  // namespace qv::plugins

template <>
struct qv::JsonForm<qv::plugins::PluginListEntry> {
    static Json write(const plugins::PluginListEntry& entry);
};
