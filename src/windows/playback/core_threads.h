// The threads that run beside a core of mpv, and how one plugs in.
//
//     void run_render_thread(const CoreTask& task, std::promise<Result<>> started) {
//         Painter painter(task.mpv);                                  // makes mpv's render context
//         started.set_value({});
//         const std::stop_callback wake(task.stop, [&] { task.player.render_signal.notify(); });
//         while (!task.stop.stop_requested()) {
//             task.player.render_signal.wait(platform::Deadline::never());
//             …
//         }
//     }                                                               // the render context is gone again
//
//     player->threads.render = run_render_thread;
//
// A thread that is not there is left out: without `render` mpv plays the sound alone.
#pragma once

#include <functional>
#include <future>
#include <stop_token>

#include "base/result.h"
#include "src/windows/mpv/mpv.h"

namespace qv::windows {

struct PlayerState;

// What such a thread works with. All of it stays until the thread has ended; the thread itself must never
// call lock_mpv_core, which waits while the core starts.
struct CoreTask {
    PlayerState& player;
    Mpv& mpv;
    std::stop_token stop;
};

struct CoreThreads {
    // "mpv-render" draws mpv's frames. It must answer `started` once: with success when the render context
    // exists, after which mpv is initialised, or with the reason why the core cannot start. mpv's render
    // context must be gone when it ends.
    std::function<void(const CoreTask& task, std::promise<Result<>> started)> render;
    // "mpv-control" follows the film's parameters and the display, and sets mpv's colours.
    std::function<void(const CoreTask& task)> control;
    // "mpv-render-watch" reports to the interface when rendering a frame takes too long.
    std::function<void(const CoreTask& task)> render_watch;
    // "mpv-preview-idle" measures what previews cost playback, and closes an unused preview core.
    std::function<void(const CoreTask& task)> preview_idle;
};

}  // namespace qv::windows
