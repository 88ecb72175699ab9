// The doorbell of the thread that draws mpv's pictures.
//
//     player.render_signal.ring();                     // mpv may have a new picture, or something moved
//     player.render_signal.ring(Redraw::yes);          // draw, even when mpv has nothing new
//
// and on the thread itself:
//
//     while (!task.stop.stop_requested()) {
//         signal.wait(platform::Deadline::never());
//         const bool redraw = signal.take_redraw();
//         …
//     }
//
// No ring is lost, and several rings between two waits end only one of them.
#pragma once

#include <atomic>
#include <cstdint>

#include "platform/clock.h"

namespace qv::windows {

enum class Redraw : bool { no, yes };

class RenderSignal {
public:
    // Any thread, with any locks held, and at any time: without a thread that waits nothing happens.
    void ring(Redraw redraw = Redraw::no);

    // The same for mpv_render_context_set_update_callback; `signal` is the RenderSignal.
    static void notify_from_mpv(void* signal);

    // For the drawing thread alone. Returns at once when somebody has rung since the last wait; otherwise
    // with the next ring or at the deadline.
    void wait(platform::Deadline deadline);
    // Whether somebody asked for a redraw since the last question.
    bool take_redraw() { return redraw_.exchange(false); }

private:
    std::atomic<std::uint32_t> rings_ = 0;
    std::atomic<bool> redraw_ = false;
    std::uint32_t heard_ = 0;  // the drawing thread's own
};

}  // namespace qv::windows
