// A line in the log for each frame that the window shows, to find out when frames are lost.
//
//     [qv-picture] t=81234.5 presented 517 shown_at 81230.1
//     [qv-picture] t=81251.0 dropped 96 replaced
#pragma once

#include <chrono>
#include <cstdint>
#include <string_view>

#include "platform/composition.h"

namespace qv::windows {

// Writes the lines from now on for so long, where home::osc_log_on; with home::glass_log_on they are always
// written. Any thread.
void log_frames_for(std::chrono::duration<double, std::milli> time);

void window_frame_timing_hook(const platform::ShownFrame& frame);
// For a copy that the glass never showed.
void log_dropped_picture(std::uint64_t id, std::string_view reason);

}  // namespace qv::windows
