#include "src/windows/pace/size_pacer.h"

#include <gtest/gtest.h>

namespace qv::windows {
namespace {

using namespace std::chrono_literals;

TEST(SizePacer, ASlotThatHasRisenStaysUntilTheNextDrag) {
    SizePacer pacer;
    const auto steps = [&](int count, SizePacer::Duration cost) {
        while (--count > 0) pacer.probe_composition_timing(cost, 16ms);
        return pacer.probe_composition_timing(cost, 16ms).value_or(-1ms).count();
    };
    EXPECT_EQ(steps(1, 10ms), -1);  // a drag's first step is not sampled
    EXPECT_EQ(steps(7, 10ms), 0);
    EXPECT_EQ(steps(1, 10ms), 8);
    EXPECT_EQ(steps(24, 150ms), -1);  // not taken for the cost of a step
    EXPECT_EQ(steps(4, 20ms), 24);
    EXPECT_EQ(steps(24, 5ms), 24);
    pacer.begin_drag();
    EXPECT_EQ(steps(1, 5ms), -1);
    EXPECT_EQ(steps(1, 5ms), 8);
}

}  // namespace
}  // namespace qv::windows
