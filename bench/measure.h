// How the benchmarks take wall time. For processor time see tests/support/process_status.h.
#pragma once

#include "platform/clock.h"

namespace qv::bench {

inline double seconds_since(platform::Clock::time_point start) {
    return std::chrono::duration<double>(platform::Clock::now() - start).count();
}

template <class Work>
double wall_ms(const Work& work) {
    const double began = platform::now_ms();
    work();
    return platform::now_ms() - began;
}

}  // namespace qv::bench
