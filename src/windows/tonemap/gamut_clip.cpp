#include "src/windows/tonemap/gamut_clip.h"

#include <algorithm>
#include <cmath>

namespace qv::windows {

namespace {

using Point = Chromaticity;
using Triangle = std::array<Point, 3>;  // red, green, blue

bool are_near(const Point& a, const Point& b, float distance) {
    return std::abs(a.x - b.x) <= distance && std::abs(a.y - b.y) <= distance;
}

bool are_near(const Triangle& a, const Triangle& b, float distance) {
    return std::ranges::equal(a, b, [&](const Point& p, const Point& q) { return are_near(p, q, distance); });
}

Triangle triangle_of(const Primaries& primaries) { return {primaries.red, primaries.green, primaries.blue}; }

float cross(const Point& a, const Point& b) { return a.x * b.y - a.y * b.x; }
Point operator-(const Point& a, const Point& b) { return {a.x - b.x, a.y - b.y}; }

float squared_distance(const Point& a, const Point& b) {
    const Point way = a - b;
    return way.x * way.x + way.y * way.y;
}

// Positive on the outer side of an edge.
float outside(const Point& point, const Point& start, const Point& end) {
    return cross(point - start, end - start);
}

bool lies_inside(const Triangle& inner, const Triangle& outer) {
    return std::ranges::all_of(inner, [&](const Point& point) {
        const std::array sides{outside(point, outer[0], outer[1]), outside(point, outer[1], outer[2]),
                               outside(point, outer[2], outer[0])};
        return std::ranges::max(sides) <= 1e-6F || std::ranges::min(sides) >= -1e-6F;
    });
}

// Where the line through a and b meets the one through c and d.
Point crossing(const Point& a, const Point& b, const Point& c, const Point& d) {
    const float share = cross(c - a, d - c) / cross(b - a, d - c);
    return {a.x + share * (b.x - a.x), a.y + share * (b.y - a.y)};
}

// What the triangle and that of BT.2020 have in common, as a triangle again.
Triangle clipped(const Triangle& own) {
    const Triangle standard = triangle_of(bt2020);
    Triangle result;
    for (std::size_t i = 0; i < 3; ++i) {
        const std::size_t before = (i + 2) % 3, after = (i + 1) % 3;
        const bool in = outside(standard[i], own[before], own[i]) > 0;
        const bool out = outside(standard[i], own[i], own[after]) > 0;
        if (in && out) {
            result[i] = own[i];
        } else if (in) {
            result[i] = crossing(standard[i], standard[after], own[before], own[i]);
        } else if (out) {
            result[i] = crossing(standard[before], standard[i], own[i], own[after]);
        } else {
            result[i] = standard[i];
        }
    }
    return result;
}

}  // namespace

bool is_graded_inside_bt2020(const Primaries& primaries) {
    if (are_near(triangle_of(primaries), triangle_of(bt2020), 1e-6F) && are_near(primaries.white, d65, 1e-6F))
        return false;
    const Matrix shares = inverse(rgb_to_xyz_matrix(bt2020)) * rgb_to_xyz_matrix(primaries);
    return std::ranges::all_of(shares, [](const Colour& row) {
        return std::ranges::all_of(row, [](float share) { return std::isfinite(share) && share >= -0.01F; });
    });
}

std::optional<Primaries> clipped_to_bt2020(const Primaries& primaries) {
    const Triangle own = triangle_of(primaries);
    const Triangle inner = clipped(own);
    for (std::size_t i = 0; i < 3; ++i) {
        const auto distance = [&](std::size_t other) { return squared_distance(inner[i], own[other % 3]); };
        // A corner that is cut off beyond recognition leaves nothing to map by.
        if (!(distance(i) < std::min(distance(i + 1), distance(i + 2)))) return std::nullopt;
    }
    if (are_near(inner, own, 1e-4F) && are_near(primaries.white, d65, 1e-4F) && lies_inside(own, inner))
        return std::nullopt;
    return Primaries{inner[0], inner[1], inner[2], d65};
}

}  // namespace qv::windows
