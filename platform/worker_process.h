// For a process that the player has started to do something for it (processes.h is the player's side).
#pragma once

#include <chrono>
#include <cstdint>

#include "base/result.h"
#include "platform/environment.h"
#include "platform/pipe.h"

namespace qv::platform {

// Gives this process a low priority and makes it the first to be ended when memory runs out. To be called
// before it starts a thread.
void make_process_expendable();

// From now on this process ends with `exit_code` when it takes more memory than that, which is looked at only
// while it computes.
Result<> limit_memory(std::uint64_t bytes, int exit_code);

// This process may crash or never come to an end, as others have made what it reads: the system ends it after
// `longest_work` of processor time, and keeps no copy of its memory.
void expect_crash(std::chrono::seconds longest_work);

// For the environment of such a process: new and freed memory holds no zeros by chance, so that it crashes as
// one would that has worked for hours.
EnvironmentChange spoil_memory();

// Its standard streams. Each is taken once.
PipeReader take_standard_input();
PipeWriter take_standard_output();

}  // namespace qv::platform
