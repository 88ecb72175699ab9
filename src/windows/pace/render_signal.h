// Wakes the render thread: an auto-reset event on a futex.
//
//     player.render_signal.notify();                     // mpv may have a new frame, or something moved
//     player.render_signal.notify(Redraw::yes);          // draw, even when mpv has nothing new
//
// and on the thread itself:
//
//     while (!task.stop.stop_requested()) {
//         signal.wait(platform::Deadline::never());
//         const bool redraw = signal.take_redraw();
//         …
//     }
//
// No notification is lost, and several between two waits end only one of them.
#pragma once

#include <atomic>
#include <cstdint>

#include "platform/clock.h"

namespace qv::windows {

enum class Redraw : bool { no, yes };

class RenderSignal {
public:
    // Any thread, with any locks held, and at any time: without a thread that waits nothing happens.
    void notify(Redraw redraw = Redraw::no);

    // The same for mpv_render_context_set_update_callback; `signal` is the RenderSignal.
    static void render_update_callback(void* signal);

    // For the render thread alone. Returns at once when notified since the last wait; otherwise
    // with the next notification or at the deadline.
    void wait(platform::Deadline deadline);
    // Whether somebody asked for a redraw since the last question.
    bool take_redraw() { return redraw_.exchange(false); }

private:
    std::atomic<std::uint32_t> notifications_ = 0;
    std::atomic<bool> redraw_ = false;
    std::atomic<std::uint32_t> seen_ = 0;  // by the render thread, of which the last may still hang
};

}  // namespace qv::windows
