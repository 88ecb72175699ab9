// The thread "mpv-control": keeps PictureState in step with mpv, and mpv's colours in step with the display.
//
// It sleeps until `PlayerState::control_signal` is notified: when mpv changes one of the properties that it
// watches, when the window comes to another display, and when the swap chain changes its colours.
#pragma once

#include "src/windows/playback/core_threads.h"

namespace qv::windows {

// For CoreThreads::control.
void watch_video_params(const CoreTask& task);

}  // namespace qv::windows
