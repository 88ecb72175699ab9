// Who may write the storage of a data folder.
//
// Every player that runs in a folder of its own holds the file "storage.owner" there shared, from its start
// to its end. A window that was opened by another player keeps what it changed in that player's storage: when
// no player runs there any more, it writes the storage itself and holds the file exclusively meanwhile.
#pragma once

#include <filesystem>

#include "base/result.h"
#include "platform/file_lock.h"

namespace qv::guests {

enum class StorageClaim {
    shared,     // "I run here": waits while a window writes there, which takes a moment, 2 s at most
    exclusive,  // "I write here, and nobody else is running": never waits
};

// ErrorKind::busy when somebody else is in the way.
Result<platform::FileLock> claim_storage_owner(const std::filesystem::path& data_folder, StorageClaim claim);

// Whether a player runs there. It will put into the storage what windows have left for it until now, at its
// end at the latest.
bool player_runs_in(const std::filesystem::path& data_folder);

}  // namespace qv::guests
