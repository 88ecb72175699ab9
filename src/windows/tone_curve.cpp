#include "src/windows/tone_curve.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace qv::windows {

namespace {

using Point = ToneMapRequest::Chromaticity;
using Primaries = ToneMapRequest::Primaries;
using Triangle = std::array<Point, 3>;  // red, green, blue
using Matrix = std::array<std::array<float, 3>, 3>;

constexpr Point d65{0.3127F, 0.329F};
constexpr Primaries bt2020{{0.708F, 0.292F}, {0.17F, 0.797F}, {0.131F, 0.046F}, d65};

constexpr float m1 = 0.1593017578125F;
constexpr float m2 = 78.84375F;
constexpr float c1 = 0.8359375F;
constexpr float c2 = 18.8515625F;
constexpr float c3 = 18.6875F;
constexpr float brightest = 10000;  // nits

// The darkest that is told apart from black, and the least that a film is taken to reach.
const float dark = nits_to_pq(1e-6F);
const float dim = nits_to_pq(100);

struct Range {
    float black;
    float peak;
};

// The code of a luminance, or 0 for one that is not known.
float code_of(float nits) { return nits > 0 ? std::clamp(nits_to_pq(nits), dark, 1.0F) : 0; }

Range source_range(const ToneMapRequest& request) {
    Range range{code_of(request.source_min_luma),
                code_of(request.source_max_luma > 0 ? request.source_max_luma : request.max_cll)};
    if (range.peak > 0 && range.peak <= range.black) range = {0, 0};  // it contradicts itself
    return {range.black > 0 ? range.black : dark, range.peak > 0 ? range.peak : 1};
}

Range target_range(const ToneMapRequest& request) {
    return {request.target_min > 0 ? code_of(request.target_min) : dark,
            request.target_max > 0 ? code_of(request.target_max) : 1};
}

bool differ(float code, float other, float nits) {
    return std::abs(pq_to_nits(code) - pq_to_nits(other)) >= nits;
}

Matrix times(const Matrix& a, const Matrix& b) {
    Matrix product{};
    for (std::size_t row = 0; row < 3; ++row) {
        for (std::size_t column = 0; column < 3; ++column) {
            for (std::size_t i = 0; i < 3; ++i) product[row][column] += a[row][i] * b[i][column];
        }
    }
    return product;
}

Matrix inverse(const Matrix& m) {
    const auto minor = [&](std::size_t row, std::size_t column) {
        const std::size_t r1 = (row + 1) % 3, r2 = (row + 2) % 3, k1 = (column + 1) % 3,
                          k2 = (column + 2) % 3;
        return m[r1][k1] * m[r2][k2] - m[r1][k2] * m[r2][k1];
    };
    const float determinant = m[0][0] * minor(0, 0) + m[0][1] * minor(0, 1) + m[0][2] * minor(0, 2);
    Matrix result{};
    for (std::size_t row = 0; row < 3; ++row) {
        for (std::size_t column = 0; column < 3; ++column)
            result[column][row] = minor(row, column) / determinant;
    }
    return result;
}

// From the primaries' red, green and blue to XYZ, with the white at Y = 1.
Matrix to_xyz(const Primaries& primaries) {
    const auto column = [](const Point& p) { return std::array{p.x / p.y, 1.0F, (1 - p.x - p.y) / p.y}; };
    const std::array columns{column(primaries.red), column(primaries.green), column(primaries.blue)};
    const auto white = column(primaries.white);
    Matrix shape{};
    for (std::size_t row = 0; row < 3; ++row) {
        for (std::size_t i = 0; i < 3; ++i) shape[row][i] = columns[i][row];
    }
    const Matrix back = inverse(shape);
    for (std::size_t i = 0; i < 3; ++i) {
        const float share = back[i][0] * white[0] + back[i][1] * white[1] + back[i][2] * white[2];
        for (auto& row : shape) row[i] *= share;
    }
    return shape;
}

bool are_near(const Point& a, const Point& b, float distance) {
    return std::abs(a.x - b.x) <= distance && std::abs(a.y - b.y) <= distance;
}

// Whether a film can have been graded with these: they lie inside of BT.2020, up to a hundredth.
bool are_credible(const Primaries& primaries) {
    for (const auto& row : times(inverse(to_xyz(bt2020)), to_xyz(primaries))) {
        if (!std::ranges::all_of(row, [](float share) { return std::isfinite(share) && share >= -0.01F; })) {
            return false;
        }
    }
    return true;
}

float cross(const Point& a, const Point& b) { return a.x * b.y - a.y * b.x; }
Point operator-(const Point& a, const Point& b) { return {a.x - b.x, a.y - b.y}; }

// Positive on the outer side of an edge.
float outside(const Point& point, const Point& start, const Point& end) {
    return cross(point - start, end - start);
}

// Where the line through a and b meets the one through c and d.
Point crossing(const Point& a, const Point& b, const Point& c, const Point& d) {
    const float share = cross(c - a, d - c) / cross(b - a, d - c);
    return {a.x + share * (b.x - a.x), a.y + share * (b.y - a.y)};
}

// What the triangle and that of BT.2020 have in common, as a triangle again.
Triangle clipped(const Triangle& own) {
    const Triangle standard{bt2020.red, bt2020.green, bt2020.blue};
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

bool needs_gamut_mapping(const Primaries& primaries) {
    const Triangle own{primaries.red, primaries.green, primaries.blue};
    const Triangle inner = clipped(own);
    bool same = are_near(primaries.white, d65, 1e-4F);
    for (std::size_t i = 0; i < 3; ++i) {
        const auto distance = [&](std::size_t other) {
            const Point way = inner[i] - own[other];
            return way.x * way.x + way.y * way.y;
        };
        // A corner that is cut off beyond recognition leaves nothing to map by.
        if (distance(i) >= std::min(distance((i + 1) % 3), distance((i + 2) % 3))) return false;
        same = same && are_near(inner[i], own[i], 1e-4F);
    }
    return !same;
}

}  // namespace

ToneCurve build_tone_curve(const ToneMapRequest& request) {
    Range source = source_range(request);
    Range target = target_range(request);
    source.peak = std::max(source.peak, std::min(target.peak, dim));
    if (std::abs(source.peak - target.peak) < 1e-6F) target.peak = source.peak;
    if (std::abs(source.black - target.black) < 1e-6F) target.black = source.black;

    ToneCurve curve{.source_peak = std::max(source.peak, target.peak), .target_peak = target.peak};
    const float brightest_scene = std::ranges::max(request.scene_max);
    if (brightest_scene > 0) curve.source_peak = std::max(curve.source_peak, nits_to_pq(brightest_scene));

    const bool graded_elsewhere = request.primaries && are_credible(*request.primaries);
    curve.maps_gamut =
        graded_elsewhere && request.gamut_mapping_mode != "clip" && needs_gamut_mapping(*request.primaries);
    curve.identity = !curve.maps_gamut && !differ(source.black, target.black, 1e-4F) &&
                     !differ(curve.source_peak, curve.target_peak, 0.01F);
    return curve;
}

float pq_to_nits(float code) {
    const float root = std::pow(std::clamp(code, 0.0F, 1.0F), 1 / m2);
    return brightest * std::pow(std::max(root - c1, 0.0F) / (c2 - c3 * root), 1 / m1);
}

float nits_to_pq(float nits) {
    const float power = std::pow(std::max(nits, 0.0F) / brightest, m1);
    return std::pow((c1 + c2 * power) / (1 + c3 * power), m2);
}

}  // namespace qv::windows
