// Changes to an installed copy (platform/updater/installation.h), with the program's hooks around them.
//
// Each keeps other helpers and all windows out while it works, and fails with ErrorKind::busy, having changed
// nothing, when one of those is there first. A hook that fails or hangs is logged and stops nothing. The
// viewer's data is never touched.
#pragma once

#include "base/bytes.h"
#include "base/result.h"
#include "platform/file_lock.h"
#include "platform/updater/installation.h"

namespace qv::installer {

enum class CopyKind { per_user, portable };

// Also over a copy that is there, of whatever version, but over nothing else that bears one of its names.
Result<> install(const platform::Installation& copy, ByteView package_file, CopyKind kind);

Result<> uninstall(const platform::Installation& copy);

// Only one helper works on a copy.
Result<platform::FileLock> lock_out_other_helpers(const platform::Installation& copy);

// Installs the waiting update, or finishes one that was interrupted. After a failure the old version is still
// there. The update goes on waiting when windows were open or the disk was full; any other failure discards
// it.
Result<> apply_waiting_update(const platform::Installation& copy, const platform::FileLock& helper_lock);

}  // namespace qv::installer
