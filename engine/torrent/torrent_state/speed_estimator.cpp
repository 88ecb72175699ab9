#include "engine/torrent/torrent_state/speed_estimator.h"

#include <algorithm>

namespace qv::engine {

void SpeedEstimator::add_sample(std::uint64_t total_bytes, net::Clock::time_point time) {
    const std::scoped_lock lock(mutex_);
    while (samples_.size() > 1 && time - samples_[1].time >= window) samples_.pop_front();
    samples_.push_back({total_bytes, time});
}

double SpeedEstimator::bytes_per_second() const {
    const std::scoped_lock lock(mutex_);
    if (samples_.empty() || samples_.back().time <= samples_.front().time) return 0;
    const std::chrono::duration<double> elapsed = samples_.back().time - samples_.front().time;
    return static_cast<double>(samples_.back().total_bytes - samples_.front().total_bytes) / elapsed.count();
}

std::optional<std::chrono::milliseconds> SpeedEstimator::time_for(std::uint64_t remaining_bytes) const {
    constexpr double max_milliseconds = 1e18;  // within the range of the result
    const double rate = bytes_per_second();
    if (rate == 0 || remaining_bytes == 0) return std::nullopt;
    const double milliseconds = static_cast<double>(remaining_bytes) / rate * 1000;
    return std::chrono::milliseconds(static_cast<std::int64_t>(std::min(milliseconds, max_milliseconds)));
}

}  // namespace qv::engine
