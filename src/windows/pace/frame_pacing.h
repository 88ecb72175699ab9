// When the next frame is due: frames start at even steps along the display's vsync.
//
//     FramePacer pacer;
//     const auto slot = pacer.next_vsync_slot(Clock::now(), last_refresh, period, render_time);
//     sleep_until(slot.wake);
#pragma once

#include <chrono>
#include <cstdint>

#include "platform/clock.h"

namespace qv::windows {

// Every how many refreshes there is a frame: QVUI_PACE_DIV, from 1 to 8, read at each call.
std::int64_t read_pace_divisor();

// For the render thread alone.
class FramePacer {
public:
    using Time = platform::Clock::time_point;
    using Span = platform::Clock::duration;

    // How late a frame may still start in its slot comes from QVUI_LATE_MS, or is 3 ms.
    FramePacer();
    FramePacer(std::int64_t divisor, Span late_allowance) : divisor_(divisor), allowance_(late_allowance) {}

    struct Slot {
        Time wake;                 // never before `now`
        std::int64_t skipped = 0;  // refreshes that went by without their frame
        bool late = false;         // the slot had begun already
    };
    // The slot after the last one, or a fresh start when that is 250 ms old. `refresh` is any recent refresh.
    // A frame that takes `render_time` is then done half a period after a refresh, where it disturbs no
    // other.
    Slot next_vsync_slot(Time now, Time refresh, Span period, Span render_time);

private:
    std::int64_t divisor_;
    Span allowance_;
    bool running_ = false;
    Time previous_;
};

}  // namespace qv::windows
