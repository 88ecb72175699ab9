#include "engine/torrent/torrent_state/speed_estimator.h"

#include <gtest/gtest.h>

namespace qv::engine {
namespace {

using namespace std::chrono_literals;

TEST(SpeedEstimators, TellTheRateOfWhatComesInBursts) {
    SpeedEstimator speed;
    const net::Clock::time_point begin;
    EXPECT_EQ(speed.bytes_per_second(), 0);
    for (auto time = 0ms; time <= 20s; time += 100ms) {
        speed.add_sample(static_cast<std::uint64_t>(time / 500ms) * 250'000, begin + time);
        if (time >= SpeedEstimator::window) {
            EXPECT_NEAR(speed.bytes_per_second(), 500'000, 100'000);
        }
    }
    EXPECT_NEAR(static_cast<double>(speed.time_for(5'000'000)->count()), 10'000, 2'000);
    speed.add_sample(10'000'000, begin + 23s);
    speed.add_sample(10'000'000, begin + 26s);
    EXPECT_EQ(speed.bytes_per_second(), 0);
    EXPECT_FALSE(speed.time_for(5'000'000));
}

}  // namespace
}  // namespace qv::engine
