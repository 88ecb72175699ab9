// A first player's hold on the storage of its data folder: from before its interface starts until that has
// ended. Windows that were opened from it find it running meanwhile and leave the storage file alone.
#pragma once

#include <filesystem>
#include <optional>

#include "platform/file_lock.h"

namespace qv::guests {

class StorageHold {
public:
    // Makes the folder. Waits while another process writes the storage there. Where none can be had the
    // player goes on without; that has been logged.
    explicit StorageHold(std::filesystem::path data_folder);
    ~StorageHold();

    StorageHold(const StorageHold&) = delete;
    StorageHold& operator=(const StorageHold&) = delete;

private:
    const std::filesystem::path folder_;
    std::optional<platform::FileLock> claim_;
};

}  // namespace qv::guests
