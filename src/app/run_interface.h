// The program from the opening of its window to the end of all its work.
#pragma once

#include <chrono>
#include <memory>

#include "base/result.h"
#include "host/host.h"
#include "src/app/subsystems.h"
#include "src/commands/player/player_commands.h"
#include "src/guests/storage_hold.h"

namespace qv::app {

// The script may take 5 s (close_timeout in host/host.h) and the clean-up 8 s, far more than either needs on
// a busy machine. But a disk to which a film is being copied may take 10 s for each write, and saving the
// settings takes several. After a restart the new player waits as long for the old one.
inline constexpr std::chrono::seconds exit_timeout{60};

// Gives the host all that the interface can call, and runs it. Blocks until the interface is closed and every
// subsystem has ended, or has had its time. `storage` is null in a guest window.
Result<host::End> run_interface(const Subsystems& subsystems, host::Setup setup, commands::Launch launch,
                                std::unique_ptr<guests::StorageHold> storage);

}  // namespace qv::app
