// Publishing a version: the folder that an update server serves as it is.
//
//     Quorvane2-2.0.1-full.qvpkg
//     Quorvane2-2.0.1-delta.qvpkg         from the version before, when its package lies in the folder
//     Quorvane2-setup                     installs the newest version
//     releases.stable.json, .json.sig     all versions so far
//
// Other channels than "stable" add their name: "Quorvane2-beta-2.1.0-full.qvpkg".
#pragma once

#include <filesystem>
#include <string_view>
#include <vector>

#include "src/installer/compression.h"
#include "src/installer/package.h"
#include "src/installer/signing_key.h"

namespace qv::installer {

inline constexpr std::string_view default_channel = "stable";

// Adds a version that is newer than all in the folder's feed, and returns its entries. The feed is written
// last.
Result<std::vector<platform::UpdatePackage>> add_release(const std::filesystem::path& folder, Package package,
                                                         const SigningKey& key, Compression level);

}  // namespace qv::installer
