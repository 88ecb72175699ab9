// The file operations that everything in this folder is made of. All of them block, and those that read,
// write or rename try again for half a second while a file is busy.
//
// Nothing is deleted in place. It is first moved aside, in one step, to a sibling such as
// ".removed-NAME-3f9a0c21", which a later sweep recognises if the player dies before it is gone.
#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "platform/file_lock.h"

namespace qv::plugins {

inline constexpr std::string_view removed_prefix = ".removed-";
inline constexpr std::string_view incoming_prefix = ".incoming-";

// Makes the file and its folder when they are missing. ErrorKind::busy when the time is up.
Result<platform::FileLock> lock_file_with_deadline(const std::filesystem::path& file,
                                                   std::chrono::seconds timeout);

// The same in turn (FileLock::exclusive_in_turn): a plugin that floods its store makes its player take the
// lock over and over.
Result<platform::FileLock> lock_file_in_turn(const std::filesystem::path& file,
                                             const std::filesystem::path& turn, std::chrono::seconds timeout);

// Nothing when there is no such file.
Result<std::optional<std::string>> read_file_with_retry(const std::filesystem::path& file);

// Makes the folder when it is missing. The content is on the disk, whole, when this succeeds.
Result<> write_file_atomically(const std::filesystem::path& file, ByteView content);

Result<> rename_with_retry(const std::filesystem::path& from, const std::filesystem::path& to);

// Keeps a file that cannot be parsed as "NAME.broken".
Result<> put_broken_file_aside(const std::filesystem::path& file);

// False when there was nothing to move.
Result<bool> move_aside_with_retry(const std::filesystem::path& path, std::string_view prefix);

// An empty ".removed-" folder, which says that nothing stood at the path.
Result<> create_removed_marker(const std::filesystem::path& path);

struct RemovedEntry {
    std::string id;  // whatever the name says: not necessarily a valid one
    std::filesystem::path path;
};
std::vector<RemovedEntry> list_removed_entries(const std::filesystem::path& folder);
void sweep_removed_entries(const std::filesystem::path& folder);

// Deletes a file or a tree that a later sweep finds again if this fails.
void discard(const std::filesystem::path& path);

}  // namespace qv::plugins
