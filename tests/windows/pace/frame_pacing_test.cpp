#include "src/windows/pace/frame_pacing.h"

#include <gtest/gtest.h>

namespace qv::windows {
namespace {

using namespace std::chrono_literals;

// Refreshes of a test come at 1 s and every 10 ms from there.
constexpr FramePacer::Time refresh{1s};

std::chrono::microseconds since_refresh(FramePacer::Time time) {
    return std::chrono::duration_cast<std::chrono::microseconds>(time - refresh);
}

TEST(FramePacer, EndsFramesBetweenVsyncs) {
    const auto first_slot = [](FramePacer::Span render_time) {
        return since_refresh(
            FramePacer(1, 0ms).next_vsync_slot(refresh + 1ms, refresh, 10ms, render_time).wake);
    };
    EXPECT_EQ(first_slot(0ms), 5ms);
    EXPECT_EQ(first_slot(2ms), 3ms);
    EXPECT_EQ(first_slot(5ms), 10ms);
    EXPECT_EQ(first_slot(8ms), 10ms);
}

TEST(FramePacer, KeepsItsStep) {
    FramePacer pacer(2, 3ms);
    const auto next = [&](auto now) { return pacer.next_vsync_slot(refresh + now, refresh, 10ms, 0ms); };
    EXPECT_EQ(since_refresh(next(0ms).wake), 5ms);
    EXPECT_EQ(since_refresh(next(6ms).wake), 25ms);
    const auto late = next(48ms);  // its slot began 3 ms ago
    EXPECT_EQ(since_refresh(late.wake), 48ms);
    EXPECT_TRUE(late.late);
    EXPECT_EQ(late.skipped, 0);
    const auto lost = next(99ms);  // the slot at 65 ms is long over
    EXPECT_EQ(since_refresh(lost.wake), 105ms);
    EXPECT_EQ(lost.skipped, 4);
    const auto fresh = next(500ms);
    EXPECT_EQ(since_refresh(fresh.wake), 505ms);
    EXPECT_EQ(fresh.skipped, 0);
}

}  // namespace
}  // namespace qv::windows
