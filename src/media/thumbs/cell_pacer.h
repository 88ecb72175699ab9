// When a storyboard's thread rests and when it saves. Time is an argument.
#pragma once

#include <functional>
#include <optional>

#include "platform/clock.h"

namespace qv::media {

class CellPacer {
public:
    using Clock = platform::Clock;

    // `on_battery` is asked every ten seconds at most.
    CellPacer(Clock::time_point start, std::function<bool()> on_battery);

    // The rest after a cell: the thread works three quarters of the time on mains power, a third on battery.
    Clock::duration pause_after(Clock::time_point began, Clock::time_point ended);

    // True after 15 s, 30 s later, and then every minute.
    bool take_due_save(Clock::time_point now);

private:
    std::function<bool()> ask_on_battery_;
    std::optional<Clock::time_point> power_asked_;
    bool on_battery_ = false;
    Clock::time_point last_save_;
    Clock::duration save_interval_;
};

}  // namespace qv::media
