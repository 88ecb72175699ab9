// The folder "import" of the data folder, in which the previous version's databases are copied to be read:
// the originals are never opened.
//
//     import/MILLISECONDS-N/     one reading: its time since 1970 and its number in this process
//         0/ 1/                  the copies of the storage folders
//
// Only this user can enter it. The copies are deleted once they are read; a later process clears away what a
// crash has left.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <mutex>
#include <vector>

#include "base/result.h"
#include "src/system/import_v1/previous_version.h"
#include "src/system/import_v1/web_storage.h"

namespace qv::system {

// One for the process. Any thread; blocks on the disk.
class ImportStaging {
public:
    explicit ImportStaging(const std::filesystem::path& data_folder);

    // The settings of the storage folder that has the most. Fails only when none has any and one could not be
    // read. The first call deletes what earlier processes left.
    Result<std::vector<WebStorageEntry>> read_previous_web_storage(const PreviousVersion& copy);

private:
    Result<std::filesystem::path> make_folder();

    const std::filesystem::path root_;
    std::once_flag cleared_;
    std::atomic<std::uint32_t> readings_ = 0;
};

// Deletes the readings that are more than 10 minutes old, and "import" itself when that leaves it empty.
void sweep_import_staging(const std::filesystem::path& data_folder,
                          std::chrono::system_clock::time_point now);

// The same on a thread of its own, if there is anything to sweep. For start-up.
void sweep_import_staging_in_background(const std::filesystem::path& data_folder);

}  // namespace qv::system
