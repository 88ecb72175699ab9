// Test drives: they pull at and probe the sizing zones of a window without a frame, and write what happened
// into the resize trace (src/windows/layer/window_trace.h). docs/switches.md has their grammars.
#pragma once

#include "src/windows/rz/synthetic_pointer.h"

namespace qv::windows {

// Starts those that QVUI_RZ_DRIVE and QVUI_NC_DRIVE ask for, each on a thread of its own.
void start_test_drives(SyntheticPointer& pointer);

}  // namespace qv::windows
