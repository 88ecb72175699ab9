#include "src/windows/pace/frame_pacing.h"

#include <algorithm>

#include "base/numbers.h"
#include "platform/environment.h"

namespace qv::windows {

namespace {

using namespace std::chrono_literals;
using Time = FramePacer::Time;
using Span = FramePacer::Span;

constexpr Span longest_gap = 250ms;

FramePacer::Span late_allowance() {
    const auto text = platform::environment_text("QVUI_LATE_MS").value_or("");
    return Span(std::max<std::int64_t>(0, to_integer<std::int64_t>(parse_decimal(text).value_or(3) * 1e6)));
}

std::int64_t steps_up(Span span, Span step) { return (span + step - Span(1)) / step; }

// The moments at which a frame may start.
struct Grid {
    Time anchor;
    Span period;

    Time nearest(Time time) const {
        const Span half = period / 2;
        const Span away = time - anchor;
        return anchor + (away + (away < 0ns ? -half : half)) / period * period;
    }
    Time first_from(Time time) const {
        const Span away = time - anchor;
        return anchor + (away <= 0ns ? away / period : steps_up(away, period)) * period;
    }
};

}  // namespace

std::int64_t read_pace_divisor() {
    const auto text = platform::environment_text("QVUI_PACE_DIV").value_or("");
    return static_cast<std::int64_t>(
        std::clamp<std::uint64_t>(parse_number<std::uint64_t>(text).value_or(1), 1, 8));
}

FramePacer::FramePacer() : FramePacer(read_pace_divisor(), late_allowance()) {}

FramePacer::Slot FramePacer::next_vsync_slot(Time now, Time refresh, Span period, Span render_time) {
    period = std::max(period, Span(1));
    const Grid grid{refresh + std::max(period / 2 - render_time, Span(0)), period};
    const Span step = period * divisor_;
    const Span allowance = std::min(allowance_, period / 3);
    const bool goes_on = running_ && now - previous_ < longest_gap;

    Time slot = goes_on ? grid.nearest(previous_ + step) : grid.first_from(now - allowance);
    std::int64_t skipped = 0;
    if (slot + allowance < now) {
        const std::int64_t steps = steps_up(now - allowance - slot, step);
        slot = grid.nearest(slot + steps * step);
        if (goes_on) skipped = steps * divisor_;
    }
    running_ = true;
    previous_ = slot;
    return {std::max(now, slot), skipped, slot < now};
}

}  // namespace qv::windows
