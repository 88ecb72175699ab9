#include "src/windows/layer/picture_log.h"

#include <algorithm>
#include <atomic>

#include "platform/clock.h"
#include "platform/log.h"
#include "src/home/switches.h"

namespace qv::windows {

namespace {
std::atomic<platform::Clock::time_point> log_until;

bool logging() { return home::glass_log_on() || platform::Clock::now() < log_until.load(); }
}  // namespace

void log_frames_for(std::chrono::duration<double, std::milli> time) {
    // A time that is no number counts as none.
    if (home::osc_log_on()) log_until = platform::Deadline(std::max(decltype(time)::zero(), time)).at();
}

void window_frame_timing_hook(const platform::ShownFrame& frame) {
    if (!logging()) return;
    platform::log_line("[qv-picture] t={:.1f} presented {} shown_at {:.1f}", platform::now_ms(), frame.number,
                       platform::to_ms(frame.at));
}

void log_dropped_picture(std::uint64_t id, std::string_view reason) {
    if (logging()) platform::log_line("[qv-picture] t={:.1f} dropped {} {}", platform::now_ms(), id, reason);
}

}  // namespace qv::windows
