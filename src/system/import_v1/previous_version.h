// Copies of the player's previous major version on this machine.
//
// Nothing here writes or remembers anything: each call looks at the disk and the environment anew. Any
// thread.
#pragma once

#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace qv::system {

struct PreviousVersion {
    std::string id;                // "installed" or "portable:FOLDER"
    std::string kind;              // "installed" or "portable"
    std::filesystem::path folder;  // the one to show to the viewer
    // The LevelDB databases of its web view's local storage: one or two.
    std::vector<std::filesystem::path> storage_dirs;
    std::filesystem::path config_dir;              // may hold "mpv.conf"
    std::vector<std::filesystem::path> data_dirs;  // may hold "opensubtitles.key" and "subtitle-fonts"

    bool operator==(const PreviousVersion&) const = default;
};

// The installed copy, then the portable one that is registered for magnet links. None in a guest window, with
// QVUI_IMPORT_V1=0, and in a data folder of its own (QVUI_DATA_DIR) unless QVUI_IMPORT_V1=1.
std::vector<PreviousVersion> find_previous_version();

// The portable copy in a folder; its ".data" folder names it as well.
std::optional<PreviousVersion> portable_previous_version(const std::filesystem::path& folder);

// The copy with this id; a portable one need not be among those found. Fails with "not_found", in a guest
// window always.
Result<PreviousVersion> resolve_previous_version(std::string_view id);

// Whether a program holds one of these databases open.
bool leveldb_in_use(std::span<const std::filesystem::path> storage_dirs);

}  // namespace qv::system
