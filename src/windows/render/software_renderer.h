// Calls libmpv's software renderer so that it never draws a frame that still has to be rotated.
//
// libmpv's output claims that it can rotate by quarter turns. It then crops such a frame with width and
// height exchanged, and aborts the process. No property reports the output's state, and no check before a
// render call could hold, since the frame may arrive right behind it. So the call itself is guarded:
//
// - The crop changes only inside of a render call, which logs it ("Video source", "Video display") before it
//   reads the parameter that points to the pixels.
// - Every line of the log invokes a wakeup callback on the spot, and that takes the pointer away. Without it
//   mpv refuses the call.
// - The lines are read, and the call is repeated if the crop lies inside of the frame.
//
// Thus mpv draws only with a crop that was checked, however the threads are scheduled.
#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <memory>

#include "base/result.h"
#include "platform/clock.h"
#include "platform/graphics.h"
#include "src/windows/mpv/mpv.h"

namespace qv::windows {

// A frame that still has to be rotated is withheld, and for a moment an HDR film's that is too bright. The
// canvas is black then, and the rotated frame follows by itself (src/windows/mpv/software_filters.h).
enum class Drawn : bool { frame, withheld };

// For the render thread.
class SoftwareRenderer {
public:
    // To be called before the render context is made. `core` must outlive the result.
    static Result<std::unique_ptr<SoftwareRenderer>> start(const Mpv& core);

    // Takes the newest frame, also one that is withheld.
    Result<Drawn> draw(mpv_render_context* context, const platform::Canvas& canvas);

    // Does not wait, and returns whether mpv has logged anything meanwhile. To be called for a skipped frame,
    // since mpv keeps only so many lines.
    bool read_log();

private:
    explicit SoftwareRenderer(std::unique_ptr<Mpv> client) : mpv_(std::move(client)) {}

    void read_line(const mpv_event_log_message& line);
    bool can_draw() const;
    std::atomic_ref<void*> pixels() { return std::atomic_ref(parameters_.front().data); }

    std::array<mpv_render_param, 6> parameters_{};  // the first points to the pixels; any thread clears that
    platform::Size frame_;
    platform::Size crop_end_;
    bool rotated_ = false;  // also where the crop fits: a half turn, a square frame
    platform::Deadline toning_{std::chrono::seconds(0)};

    const std::unique_ptr<Mpv> mpv_;  // last, so that its callback ends first
};

}  // namespace qv::windows
