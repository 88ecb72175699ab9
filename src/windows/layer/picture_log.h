// A line in the log for each frame that the window shows, to find out when frames are lost.
//
//     [qv-picture] t=81234.5 presented 517 shown_at 81230.1
#pragma once

#include <chrono>

#include "platform/composition.h"

namespace qv::windows {

// Writes the lines from now on for so long, where home::osc_log_on; with home::glass_log_on they are always
// written. Any thread.
void log_frames_for(std::chrono::duration<double, std::milli> time);

void window_frame_timing_hook(const platform::ShownFrame& frame);

}  // namespace qv::windows
