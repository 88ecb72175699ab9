// "plugin-downloads" in the cache folder. Each player that downloads has a folder of its own in it, and keeps
// that folder's ".owner" locked for as long as it lives; whoever sweeps deletes the folders of the others
// that have ended. The lock on ".sweep" keeps a sweep from finding a folder that has no owner yet.
#pragma once

#include <filesystem>
#include <optional>

#include "platform/file_lock.h"

namespace qv::plugins {

// For one thread at a time; blocks on the disk.
class DownloadFolder {
public:
    explicit DownloadFolder(const std::filesystem::path& cache_folder)
        : root_(cache_folder / "plugin-downloads") {}

    // This player's folder, made at the first call.
    Result<std::filesystem::path> claim();

    // Deletes this player's earlier downloads and whatever has no living owner, as far as it can.
    void sweep();

private:
    Result<platform::FileLock> lock_sweep_marker() const;
    Result<> make_own_folder();

    const std::filesystem::path root_;
    std::filesystem::path own_;
    std::optional<platform::FileLock> owner_;
};

}  // namespace qv::plugins
