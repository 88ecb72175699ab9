// Installing or updating a plugin: the viewer is shown a review, and then exactly what was shown is installed
// over exactly what was there, or nothing changes. Both block.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "src/plugins/disk/approval.h"

namespace qv::plugins {

struct PackageReview {
    PluginListEntry plugin;
    std::optional<PluginListEntry> installed;
    std::string incumbent;  // the fingerprint of the installed one's record
};

// Fails for a package that is older than the installed plugin, or when that one's files were changed.
Result<PackageReview> review_package(const PluginFolders& folders, const std::filesystem::path& path);

struct InstallDecisions {
    std::string digest;  // these two: from the review
    std::string incumbent;
    PermissionChoices permissions;
    bool enable = false;  // an update stays as it was
};

// Only a package from a FileSource replaces a developer's plugin.
Result<PluginListEntry> install_package(const PluginFolders& folders, const std::filesystem::path& path,
                                        const Source& source, const InstallDecisions& decisions);

// The words for that refusal.
std::string runs_from_folder_text(const std::string& id);

}  // namespace qv::plugins
