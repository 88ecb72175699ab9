#include "src/home/claimed_folders.h"

#include <chrono>

#include "platform/files.h"
#include "platform/folders.h"
#include "platform/log.h"

namespace qv::home {
namespace {

namespace fs = std::filesystem;

fs::path lock_file_in(const fs::path& folder) { return folder / "lock"; }

// A folder is made and locked, or found without a lock and deleted, while nobody else does either.
Result<platform::FileLock> take_turn(const fs::path& folders) {
    return platform::FileLock::exclusive_before(lock_file_in(folders), std::chrono::seconds(1));
}

}  // namespace

std::vector<fs::path> session_folders(std::string_view name) {
    std::vector<fs::path> folders;
    for (const auto& session : {platform::runtime_folder(), platform::temporary_folder()})
        if (session) folders.push_back(*session / name);
    return folders;
}

Result<platform::FileLock> make_claimed_folder(const fs::path& folder) {
    QV_TRY(platform::create_folders(folder.parent_path(), platform::Access::owner_only));
    QV_TRY(const auto turn, take_turn(folder.parent_path()));
    QV_TRY(platform::create_folders(folder, platform::Access::owner_only));
    return platform::FileLock::try_exclusive(lock_file_in(folder));
}

void remove_left_folders(const fs::path& folders) {
    if (!platform::path_exists(lock_file_in(folders))) return;
    const auto turn = take_turn(folders);
    if (!turn) return;
    for (const platform::FolderEntry& entry : platform::readable_entries(folders)) {
        if (!entry.is(platform::FileKind::folder)) continue;
        const auto lock = platform::FileLock::try_exclusive(lock_file_in(entry.path));
        if (!lock) continue;  // its process lives
        const Result<> removed = platform::remove_tree(entry.path);
        if (!removed)
            platform::log_line("[quorvane] a crash has left a folder: {}", removed.error().message());
    }
}

}  // namespace qv::home
