#include "src/windows/rz/sizing_rules.h"

#include <gtest/gtest.h>

namespace qv::windows {
namespace {

using platform::Edge;
using platform::Point;
using platform::Rect;

TEST(SizingRules, ZonesLieInsideTheEdgesOfAWindowWithoutAFrame) {
    platform::WindowState window{.client = {50, 50, 1280, 768}, .scale = 1.5, .framed = false};
    const std::pair<Point, Edge> cases[] = {
        {{11, 100}, Edge::left},           {{12, 100}, Edge::none},   {{-1, 100}, Edge::none},
        {{14, 0}, Edge::top_left},         {{15, 11}, Edge::top},     {{14, 767}, Edge::bottom},
        {{1268, 756}, Edge::bottom_right}, {{1280, 100}, Edge::none},
    };
    for (const auto& [point, edge] : cases)
        EXPECT_EQ(sizing_zone_at(window, point, true), edge) << point.x << "," << point.y;

    // Mpv's controller in the mini player: the middle of its seek bar, and of its leftmost button.
    const platform::WindowState mini{.client = {0, 0, 480, 270}, .framed = false};
    for (const Point middle : {Point{240, 264}, {7, 264}})
        EXPECT_EQ(sizing_zone_at(mini, middle, true), Edge::none) << middle.x;
    EXPECT_EQ(sizing_zone_at(mini, {240, 266}, true), Edge::bottom);
    window.maximised = true;
    EXPECT_EQ(sizing_zone_at(window, {0, 0}, true), Edge::none);
}

TEST(SizingRules, TheOppositeEdgesStay) {
    const Rect start{100, 100, 400, 200};
    EXPECT_EQ(pulled_rect(start, Edge::left, {-50, 9}, {160, 90}, {}), Rect(50, 100, 450, 200));
    EXPECT_EQ(pulled_rect(start, Edge::top, {9, -50}, {160, 90}, 2), Rect(100, 50, 500, 250));
    EXPECT_EQ(pulled_rect(start, Edge::top_left, {-100, -10}, {160, 90}, 2), Rect(0, 50, 500, 250));
    EXPECT_EQ(pulled_rect(start, Edge::top_left, {999, 999}, {160, 90}, 2), Rect(320, 210, 180, 90));
}

TEST(SizingRules, TheAspectPushesNoWindowFurtherOffTheScreen) {
    const Rect work{0, 0, 1000, 1000};
    const Rect incoming{500, 0, 400, 300};
    EXPECT_EQ(fit_sizing_on_screen({500, 0, 500, 250}, incoming, Edge::bottom, {500, 0, 400, 200}, work),
              Rect(500, 0, 500, 250));
    EXPECT_EQ(fit_sizing_on_screen({500, 0, 1000, 500}, incoming, Edge::bottom, {500, 0, 400, 200}, work),
              Rect(500, 0, 500, 250));
    EXPECT_EQ(fit_sizing_on_screen({500, 0, 1000, 500}, incoming, Edge::bottom, {500, 0, 750, 375}, work),
              Rect(500, 0, 750, 375));
    EXPECT_EQ(fit_sizing_on_screen({-400, 0, 800, 400}, {0, 0, 400, 400}, Edge::bottom_left, {0, 0, 400, 200},
                                   work),
              Rect(0, 0, 400, 200));
}

}  // namespace
}  // namespace qv::windows
