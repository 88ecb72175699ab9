// The folder "import" of the data folder, in which the previous version's databases are copied to be read:
// the originals are never opened.
//
//     import.lock        shared by everybody who reads
//     import/TOKEN/      one reading
//         0/ 1/          the copies of the storage folders
//
// Only this user can enter it. The copies are deleted once they are read. What a crash has left goes with the
// next reading or start, and stays where there are no locks.
#pragma once

#include <filesystem>
#include <vector>

#include "base/result.h"
#include "src/system/import_v1/previous_version.h"
#include "src/system/import_v1/web_storage.h"

namespace qv::system {

// The settings of the storage folder that has the most. Fails only when none has any and one could not be
// read. Any thread; blocks on the disk.
Result<std::vector<WebStorageEntry>> read_previous_web_storage(const std::filesystem::path& data_folder,
                                                               const PreviousVersion& copy);

// Deletes all copies, unless somebody may still read: this process or another player in the same data folder.
void sweep_import_staging(const std::filesystem::path& data_folder);

// The same on a thread of its own, if there is anything to sweep. For start-up.
void sweep_import_staging_in_background(const std::filesystem::path& data_folder);

}  // namespace qv::system
