// The render thread, which draws mpv's frames into the window ("mpv-render",
// src/windows/playback/core_threads.h).
#pragma once

#include <future>

#include "base/result.h"
#include "src/windows/playback/core_threads.h"

namespace qv::windows {

void run_render_thread(const CoreTask& task, std::promise<Result<>> started);

}  // namespace qv::windows
