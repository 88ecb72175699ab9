// Where this copy of the player keeps its things, and what kind of copy it is.
//
// Everything is worked out from the environment and from where the program lies, anew at each call. Nothing
// here fails or makes a folder. Any thread may ask.
//
//     a development run   the program alone in a build tree
//     an installed copy   the interface package lies beside the program
//     a portable copy     an installed one that keeps all its data beside itself, to be carried around
//     a guest window      opened by another player (QV_GUEST_DIR); works in a folder of its own
#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>

#include "base/result.h"

namespace qv::home {

// What the viewer must not lose: settings, storage, logs. QV_GUEST_DIR, QVUI_DATA_DIR, a portable copy's own
// folder and the user's data folder are asked in this order.
std::filesystem::path resolve_data_dir();

// The data folder of the first player, where every window keeps what must outlive it: the viewer's mpv.conf,
// fonts, screenshots and plugins. QV_GUEST_ORIGIN names it in a guest window; a first player gets its own.
std::filesystem::path resolve_first_player_dir();

// What can be made again: thumbnails, conversions, shaders.
std::filesystem::path resolve_cache_dir();
// How long a step of the start waits for its disk, which may be silent.
inline constexpr std::chrono::seconds cache_patience{1};

// The folder that a portable copy is carried around in; nothing in every other copy.
const std::optional<std::filesystem::path>& portable_root();

// A path in there, for what is kept while the viewer may rename that folder: it stays with the copy. Other
// paths are left as they are. For this process alone.
std::filesystem::path follow_portable_root(const std::filesystem::path& path);

// The interface package beside the program, when it is there.
std::optional<std::filesystem::path> find_ui_package();
bool installed_layout_present();

// The interface package to run: QVUI_PAYLOAD, the one beside the program, or the source tree's.
std::filesystem::path resolve_ui_package_path();

// Files that come with the interface: QVUI_RESOURCES, "resources" beside the program, or the source tree's.
std::filesystem::path resolve_resources_dir();

// Whether another player opened this window.
bool guest_dir_env_is_set();

// Why this process leaves updates alone, in words for the viewer; nothing when it may look for them.
std::optional<std::string> guest_update_block_reason();

}  // namespace qv::home
