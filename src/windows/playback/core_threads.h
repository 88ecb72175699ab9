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
#include <mutex>
#include <stop_token>

#include "base/result.h"
#include "src/windows/mpv/mpv.h"

namespace qv::windows {

struct PlayerState;
class KeptForceWindow;
class KeptPlace;
class KeptTracks;

// A core's right to what the next one uses too: the record of the picture, and the interface's attention. A
// core that hangs on a silent disk is left behind, and its threads go on when that answers, perhaps hours
// later. By then this has ended.
//
//     const bool blending = task.mpv.flag("interpolation");     // may wait for that disk
//     if (const auto held = task.lease.hold()) task.player.picture.frame_blending_active = blending;
class CoreLease {
public:
    // True unless it has ended, and it cannot end while the result is there. Not to be held over a question
    // to mpv.
    [[nodiscard]] std::unique_lock<std::mutex> hold() {
        std::unique_lock lock(mutex_);
        if (ended_) lock.unlock();
        return lock;
    }
    void end() {
        const std::scoped_lock lock(mutex_);
        ended_ = true;
    }

private:
    std::mutex mutex_;
    bool ended_ = false;
};

// What such a thread works with. All of it stays until the thread has ended; the thread itself must never
// call lock_mpv_core, which waits while the core starts.
struct CoreTask {
    PlayerState& player;
    Mpv& mpv;
    std::stop_token stop;
    CoreLease& lease;
    KeptPlace& kept_place;    // for "mpv-events" alone
    KeptTracks& kept_tracks;  // likewise
    KeptForceWindow& kept_force_window;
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
