#include "platform/clock.h"

#include <ctime>

namespace qv::platform {

AgeClock::time_point AgeClock::now() noexcept {
    timespec now{};
    ::clock_gettime(CLOCK_BOOTTIME, &now);
    return time_point(std::chrono::seconds(now.tv_sec) + std::chrono::nanoseconds(now.tv_nsec));
}

}  // namespace qv::platform
