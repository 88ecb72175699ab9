#include "src/windows/effects/screen_edges.h"

namespace qv::windows {

ScreenEdges screen_edges(const platform::Display& display, std::span<const platform::Display> all) {
    constexpr int min_gap = 200;
    const platform::Rect& own = display.bounds;
    ScreenEdges edges{own.x >= display.work_area.x, display.work_area.right() >= own.right()};
    for (const platform::Display& neighbour : all) {
        const platform::Rect& other = neighbour.bounds;
        if (own.y >= other.bottom() || other.y >= own.bottom()) continue;
        if (other.right() > own.right() && other.x < own.right() + min_gap) edges.right = false;
        if (other.x < own.x && other.right() > own.x - min_gap) edges.left = false;
    }
    return edges;
}

}  // namespace qv::windows
