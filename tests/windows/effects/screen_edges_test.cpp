#include "src/windows/effects/screen_edges.h"

#include <gtest/gtest.h>

namespace qv::windows {
namespace {

TEST(ScreenEdges, APanelOrANearDisplayTakesASide) {
    const platform::Display own{.bounds = {0, 0, 1920, 1080}, .work_area = {0, 0, 1920, 1040}};
    const auto beside = [&](platform::Rect other) {
        return screen_edges(own, std::vector{own, {.bounds = other}});
    };
    EXPECT_EQ(beside({2070, 0, 800, 600}), ScreenEdges(true, false));
    EXPECT_EQ(beside({2120, 0, 800, 600}), ScreenEdges(true, true));
    EXPECT_EQ(beside({-800, 1079, 800, 600}), ScreenEdges(false, true));
    EXPECT_EQ(beside({-800, 1080, 800, 600}), ScreenEdges(true, true));
    EXPECT_EQ(screen_edges({.bounds = own.bounds, .work_area = {40, 0, 1880, 1080}}, {}),
              ScreenEdges(false, true));
}

}  // namespace
}  // namespace qv::windows
