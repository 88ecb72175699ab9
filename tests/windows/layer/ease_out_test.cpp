#include "src/windows/layer/ease_out.h"

#include <gtest/gtest.h>

#include <cmath>

namespace qv::windows {
namespace {

TEST(EaseOut, BeginsFastAndRests) {
    const auto animation = make_ease_out_animation(0.3, 0, 100);
    EXPECT_NEAR(animation.at(0), 0, 1e-4);
    EXPECT_NEAR(animation.at(0.15), 87.5, 1e-3);
    EXPECT_NEAR(animation.at(0.299999), 100, 1e-3);
    EXPECT_EQ(animation.at(0.3), 100);
    EXPECT_EQ(make_ease_out_animation(0, 5, 7).at(0), 7);
}

TEST(EaseOut, PassesThroughTheMiddle) {
    BoxGlide glide{.start = {0, 10, 0, 0}, .end = {100, 30, 0, 0}, .seconds = 0.4};
    EXPECT_NEAR(make_split_ease_out_animation(glide, 1).at(0.2), 27.5, 1e-4);

    glide.middle = {{20, 90, 0, 0}, 0.5};
    const double there = (1 - std::cbrt(0.5)) * glide.seconds;
    const auto x = make_split_ease_out_animation(glide, 0);
    const auto y = make_split_ease_out_animation(glide, 1);
    EXPECT_NEAR(x.at(there - 1e-7), 20, 1e-3);
    EXPECT_NEAR(x.at(there + 1e-7), 20, 1e-3);
    EXPECT_NEAR(y.at(there), 90, 1e-3);
    EXPECT_NEAR(x.at(0.2), 20 + 80 * (0.875 - 0.5) / 0.5, 1e-3);  // 7/8 of the way are done in half the time
    EXPECT_EQ(x.at(0.4), 100);
    EXPECT_EQ(y.at(0.4), 30);
}

}  // namespace
}  // namespace qv::windows
