// A transfer rate, as the moving average over the last few seconds of a byte counter: a peer with a limit
// sends in bursts, half a second apart.
#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>

#include "net/timer.h"

namespace qv::engine {

// Any thread may use it.
class SpeedEstimator {
public:
    static constexpr std::chrono::seconds window{3};

    // `total_bytes` never falls.
    void add_sample(std::uint64_t total_bytes, net::Clock::time_point time);

    // 0 until there are two samples.
    double bytes_per_second() const;
    double mib_per_second() const { return bytes_per_second() / (1024 * 1024); }
    // How long so many bytes take at this rate. Nothing at a standstill, and when no bytes remain.
    std::optional<std::chrono::milliseconds> time_for(std::uint64_t remaining_bytes) const;

private:
    struct Sample {
        std::uint64_t total_bytes;
        net::Clock::time_point time;
    };

    mutable std::mutex mutex_;
    std::deque<Sample> samples_;
};

}  // namespace qv::engine
