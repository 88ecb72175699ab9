#include "src/windows/morph/morph_path.h"

#include <gtest/gtest.h>

#include <cmath>

namespace qv::windows {
namespace {

using platform::Rect;

TEST(MorphPath, TheTargetIsAPlaceThatTheWindowCanHave) {
    platform::Displays displays;
    platform::WindowState window{
        .client = {1, 20, 800, 600}, .frame = {0, 0, 802, 625}, .scale = 0.75, .least = {160, 90}};
    EXPECT_FALSE(morph_target({0, 0, 480, 270}, false, window, displays));
    displays.replace({{.bounds = {0, 0, 1920, 1080}, .work_area = {0, 0, 1920, 1040}}});
    EXPECT_EQ(morph_target({0, 0, 480, 270, true, 16}, false, window, displays), Rect(1424, 754, 480, 270));
    EXPECT_EQ(morph_target({50, 1e99, 3000, 1}, false, window, displays), Rect(0, 925, 1920, 115));
    EXPECT_FALSE(morph_target({0, 0, NAN, 270}, false, window, displays));
    window.scale = 1.5;
    EXPECT_EQ(morph_target({100.5, NAN, 2000, 200}, true, window, displays), Rect(151, 0, 3000, 300));
}

TEST(MorphPath, StepsFollowTheCurve) {
    EXPECT_EQ(morph_step({0, 0, 160, 160}, {160, 0, 320, 160}, 0.25, MorphCurve::ease_in_out),
              Rect(10, 0, 170, 160));
    EXPECT_EQ(morph_step({0, 0, 160, 160}, {160, 0, 320, 160}, 0.25, MorphCurve::ease_out),
              Rect(70, 0, 230, 160));
}

}  // namespace
}  // namespace qv::windows
