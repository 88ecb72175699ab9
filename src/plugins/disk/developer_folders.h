// Plugins that run straight from a developer's folder, and the link files "ID.json" by which development
// tools offer such folders. All of this blocks.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "src/plugins/disk/listing.h"

namespace qv::plugins {

// What the viewer was shown.
struct LinkExpectation {
    std::string id;
    bool is_running = false;  // from this folder; else it was not installed at all
};

// Approves the folder's files as they are now, and switches the plugin on.
Result<PluginListEntry> link_developer_folder(const PluginFolders& folders, const std::filesystem::path& path,
                                              const std::optional<LinkExpectation>& expected = std::nullopt);

struct DeveloperLink {
    std::string id;
    std::string path;
    std::string build;
    std::string known;  // "on" or "off" when the plugin is linked from this folder, else "no"

    static constexpr JsonField json[] = {
        json_field<&DeveloperLink::id>("id"),
        json_field<&DeveloperLink::path>("path"),
        json_field<&DeveloperLink::build>("build"),
        json_field<&DeveloperLink::known>("known"),
    };
};

// From QVUI_PLUGIN_DEV_DIR or else "plugins-dev" in the user's data folder, by id. Left out are
// bad files, and folders whose disk does not answer.
Result<std::vector<DeveloperLink>> list_developer_links(const PluginFolders& folders);

}  // namespace qv::plugins
