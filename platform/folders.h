// The user's folders on this system. What the player keeps in them, and where a portable copy keeps its
// own, is decided in src/home/folders.h.
#pragma once

#include <filesystem>
#include <optional>

#include "base/result.h"

namespace qv::platform {

// Where programs keep a user's data (APPDATA) and what they can make again (LOCALAPPDATA). Read afresh at
// each call; nothing when the variable is unset.
std::optional<std::filesystem::path> roaming_folder();
std::optional<std::filesystem::path> local_folder();

// Sets both variables when NEITHER is set: to XDG_DATA_HOME or ~/.local/share, and to XDG_CACHE_HOME or
// ~/.cache. begin_program() calls it. Whoever sets one of them alone means the other to stay unset.
void name_user_folders();

// A folder for short-lived files that only this user can read and write; made when missing. Fixed file
// names are safe in it. Where the system's folder for such files is gone, or somebody else took the name in
// it, it lies in the user's own.
Result<std::filesystem::path> temporary_folder();

// The same for what must vanish when the user's session ends: sockets and locks between processes. An
// XDG_RUNTIME_DIR that belongs to another user, or is read-only, counts as none.
Result<std::filesystem::path> runtime_folder();

// A path that leads to the folder also when somebody has renamed it since, for as long as this process runs.
// No other process can use it.
std::filesystem::path path_through_renames(const std::filesystem::path& folder);

// Whether this user made the folder, as far as its disk can tell: some, such as those of Windows, give all to
// one user. So that this shows, a folder of another user gets a new one beside it for a moment.
bool was_made_by_user(const std::filesystem::path& folder);

// Whether this process is root's, and the folder another user's, or will be made in one of his. He could not
// use what root leaves there.
bool is_closed_to_root(const std::filesystem::path& folder);

}  // namespace qv::platform
