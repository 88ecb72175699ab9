// For a process that the player has started to do something for it (processes.h is the player's side).
#pragma once

#include "platform/pipe.h"

namespace qv::platform {

// Gives this process a low priority and makes it the first to be ended when memory runs out. To be called
// before it starts a thread.
void make_process_expendable();

// Its standard streams. Each is taken once.
PipeReader take_standard_input();
PipeWriter take_standard_output();

}  // namespace qv::platform
