// What the viewer allows an installed plugin: whether it runs, with which files, and with which permissions.
// Whatever takes the folders blocks.
#pragma once

#include <string>
#include <vector>

#include "src/plugins/disk/listing.h"

namespace qv::plugins {

// About optional permissions. `refuse` beats `give`; one that is in neither stays as it was.
struct PermissionChoices {
    std::vector<Permission> give;
    std::vector<Permission> refuse;
};

// Approves the files with this digest, and grants what their manifest asks for. A new record is off.
Record& record_update(Records& plugins, const Manifest& manifest, std::string digest,
                      const PermissionChoices& choices);

// Approves the files as they are now, provided that they have the digest that the viewer was shown.
Result<PluginListEntry> enable_plugin(const PluginFolders& folders, const std::string& id,
                                      const std::string& shown_digest, const PermissionChoices& choices);
Result<PluginListEntry> disable_plugin(const PluginFolders& folders, const std::string& id);

Result<> set_plugin_level(const PluginFolders& folders, const std::string& id, PluginLevel level);
Result<> set_optional_permission(const PluginFolders& folders, const std::string& id, Permission permission,
                                 bool granted);

// The files of a plugin that is on, to be run. Changed ones fail, except a developer's, which are approved.
Result<PluginPackage> read_approved_package(const PluginFolders& folders, const std::string& id);

}  // namespace qv::plugins
