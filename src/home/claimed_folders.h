// Folders that belong to one process each and go with it, side by side in another folder.
//
//     QV_TRY(const auto claim, make_claimed_folder(own));  // held for as long as the folder is used
//     …
//     remove_tree(own);
//
// What a crash leaves goes when somebody calls remove_left_folders.
#pragma once

#include <filesystem>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "platform/file_lock.h"

namespace qv::home {

// The folders of that name in which all ends with the user's session. The first is right; the other is for
// where that is full.
std::vector<std::filesystem::path> session_folders(std::string_view name);

// The folder holds a file "lock" from the start. Only this user can look into it.
Result<platform::FileLock> make_claimed_folder(const std::filesystem::path& folder);

// Deletes the folders in `folders` that no process uses any more.
void remove_left_folders(const std::filesystem::path& folders);

}  // namespace qv::home
