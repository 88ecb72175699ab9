#include "src/windows/rz/sizing_rules.h"

#include <algorithm>
#include <array>

#include "base/numbers.h"

namespace qv::windows {

namespace {

using platform::Cursor;
using platform::Edge;
using platform::Point;
using platform::Rect;
using platform::Size;

constexpr double zone_width = 8;
constexpr double least_zone_width = 4;
constexpr double zones_in_height = 64;
constexpr double top_corner_width = 10;

struct EdgeFacts {
    Edge edge;
    Point direction;
    Cursor cursor;
};
// In the order of `sizing_code`.
constexpr std::array<EdgeFacts, 9> edges{{
    {Edge::none, {0, 0}, Cursor::arrow},
    {Edge::left, {-1, 0}, Cursor::size_we},
    {Edge::right, {1, 0}, Cursor::size_we},
    {Edge::top, {0, -1}, Cursor::size_ns},
    {Edge::top_left, {-1, -1}, Cursor::size_nwse},
    {Edge::top_right, {1, -1}, Cursor::size_nesw},
    {Edge::bottom, {0, 1}, Cursor::size_ns},
    {Edge::bottom_left, {-1, 1}, Cursor::size_nesw},
    {Edge::bottom_right, {1, 1}, Cursor::size_nwse},
}};

auto facts_of(Edge edge) { return std::ranges::find(edges, edge, &EdgeFacts::edge); }

int side_at(int position, int length, int band) {
    return position < band ? -1 : position >= length - band ? 1 : 0;
}

Rect anchored(Rect rect, Point direction, Size size) {
    return {direction.x < 0 ? rect.right() - size.width : rect.x,
            direction.y < 0 ? rect.bottom() - size.height : rect.y, size.width, size.height};
}

}  // namespace

Point direction_of(Edge edge) { return facts_of(edge)->direction; }
Edge edge_towards(Point direction) {
    return std::ranges::find(edges, direction, &EdgeFacts::direction)->edge;
}
Cursor cursor_of(Edge edge) { return facts_of(edge)->cursor; }
int sizing_code(Edge edge) { return static_cast<int>(facts_of(edge) - edges.begin()); }

Edge sizing_zone_at(const platform::WindowState& window, Point point, bool wide_top_corners) {
    const Size size = window.client.size();
    if (window.framed || window.maximised || window.fullscreen || point.x < 0 || point.y < 0 ||
        point.x >= size.width || point.y >= size.height)
        return Edge::none;
    const int band = round_to_integer<int>(std::clamp(
        size.height / zones_in_height, least_zone_width * window.scale, zone_width * window.scale));
    const int y = side_at(point.y, size.height, band);
    const int across =
        y < 0 && wide_top_corners ? round_to_integer<int>(top_corner_width * window.scale) : band;
    return edge_towards({side_at(point.x, size.width, across), y});
}

Rect pulled_rect(Rect start, Edge edge, Point distance, Size least, std::optional<double> aspect) {
    const Point direction = direction_of(edge);
    const int width = std::max(start.width + direction.x * distance.x, least.width);
    const int height = std::max(start.height + direction.y * distance.y, least.height);
    if (!aspect) return anchored(start, direction, {width, height});
    // The side that is pulled decides; of a corner's two the one that asks for more.
    const double shaped =
        std::max({direction.x != 0 ? width * 1.0 : 0, direction.y != 0 ? height * *aspect : 0,
                  least.width * 1.0, least.height * *aspect});
    return anchored(start, direction,
                    {round_to_integer<int>(shaped), round_to_integer<int>(shaped / *aspect)});
}

Rect fit_sizing_on_screen(Rect proposed, Rect incoming, Edge edge, Rect window, Rect work_area) {
    if (proposed.empty()) return proposed;
    const Point direction = direction_of(edge);
    const int max_width = direction.x < 0
                              ? proposed.right() - std::min({work_area.x, incoming.x, window.x})
                              : std::max({work_area.right(), incoming.right(), window.right()}) - proposed.x;
    const int max_height =
        direction.y < 0 ? proposed.bottom() - std::min({work_area.y, incoming.y, window.y})
                        : std::max({work_area.bottom(), incoming.bottom(), window.bottom()}) - proposed.y;
    const double scale = std::min(max_width * 1.0 / proposed.width, max_height * 1.0 / proposed.height);
    if (!(scale > 0 && scale < 1)) return proposed;
    const int width = std::max(to_integer<int>(scale * proposed.width), 1);
    const int height = std::max(round_to_integer<int>(width * 1.0 * proposed.height / proposed.width), 1);
    return anchored(proposed, direction, {width, height});
}

}  // namespace qv::windows
