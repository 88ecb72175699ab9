// The render thread, which draws mpv's frames into the window ("mpv-render",
// src/windows/playback/core_threads.h).
#pragma once

#include <future>

#include "base/result.h"
#include "src/windows/playback/core_threads.h"

namespace qv::windows {

void run_render_thread(const CoreTask& task, std::promise<Result<>> started);

// Whether mpv draws with the graphics card. QVUI_RENDERER chooses between its ways, "opengl" and "sw".
bool wants_device();

}  // namespace qv::windows
