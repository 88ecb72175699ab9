// A first player's hold on the storage of its data folder: from before its interface starts until that has
// ended. Windows that were opened from it find it running meanwhile and leave the storage file alone.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <utility>

#include "platform/file_lock.h"

namespace qv::guests {

class StorageHold {
public:
    // Makes the folder. Waits up to 2 seconds while another process writes the storage there, and returns
    // null when that goes on. Where no hold can be had for another reason, which has been logged, the player
    // goes on without.
    static std::unique_ptr<StorageHold> take(const std::filesystem::path& data_folder);
    ~StorageHold();

    StorageHold(const StorageHold&) = delete;
    StorageHold& operator=(const StorageHold&) = delete;

private:
    StorageHold(std::filesystem::path folder, std::optional<platform::FileLock> claim)
        : folder_(std::move(folder)), claim_(std::move(claim)) {}

    const std::filesystem::path folder_;
    std::optional<platform::FileLock> claim_;
};

}  // namespace qv::guests
