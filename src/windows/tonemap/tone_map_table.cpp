#include "src/windows/tonemap/tone_map_table.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <utility>

#include "base/numbers.h"
#include "platform/parallel.h"

namespace qv::windows {

namespace {

constexpr std::uint32_t step = 5;  // between the 8-bit codes of two neighbours on the grid
constexpr std::uint32_t cells = 255 / step;
constexpr std::uint32_t points = cells + 1;
constexpr float brightest = 1023;
constexpr float tolerance = 4;  // of 1023

using Codes = std::array<std::uint32_t, 3>;  // red, green, blue

// 10 bits for each channel, red in the lowest.
std::uint32_t packed(const Codes& codes) { return codes[0] | codes[1] << 10 | codes[2] << 20; }

std::uint32_t point_index(const Codes& at) { return (at[2] * points + at[1]) * points + at[0]; }
std::uint32_t cell_index(const Codes& at) { return (at[2] * cells + at[1]) * cells + at[0]; }

Colour exact_colour(const ToneMapParams& params, const Codes& codes) {
    Colour colour;
    for (std::size_t i = 0; i < 3; ++i) colour[i] = static_cast<float>(codes[i]) / 255;
    colour = eval_tonemap(params, colour);
    for (float& part : colour) part *= brightest;
    return colour;
}

Codes rounded(const Colour& colour) {
    Codes codes;
    for (std::size_t i = 0; i < 3; ++i) {
        codes[i] = static_cast<std::uint32_t>(clamp_number(colour[i], 0, brightest) + 0.5F);
    }
    return codes;
}

// Within the tetrahedron of the grid that has the colour: from the lower corner of its cube along the
// channels to the upper one, the one that is farthest on its way first.
Codes interpolated(const std::vector<Colour>& lut, const Codes& codes) {
    Codes corner;
    std::array<std::pair<float, std::size_t>, 3> ways;
    for (std::size_t i = 0; i < 3; ++i) {
        corner[i] = std::min(codes[i] / step, cells - 1);
        ways[i] = {static_cast<float>(codes[i] - corner[i] * step) / step, i};
    }
    if (ways[0].first < ways[1].first) std::swap(ways[0], ways[1]);
    if (ways[1].first < ways[2].first) std::swap(ways[1], ways[2]);
    if (ways[0].first < ways[1].first) std::swap(ways[0], ways[1]);

    Colour colour{};
    float left = 1;
    const auto add = [&](float share) {
        const Colour& point = lut[point_index(corner)];
        for (std::size_t i = 0; i < 3; ++i) colour[i] += share * point[i];
    };
    for (const auto& [way, channel] : ways) {
        add(left - way);
        left = way;
        ++corner[channel];
    }
    add(left);
    return rounded(colour);
}

bool strays(const ToneMapTable& table, const Codes& cell) {
    constexpr std::array<Codes, 3> samples{{{2, 2, 2}, {1, 3, 4}, {4, 1, 1}}};
    return std::ranges::any_of(samples, [&](const Codes& sample) {
        Codes codes;
        for (std::size_t i = 0; i < 3; ++i) codes[i] = cell[i] * step + sample[i];
        const Colour exact = exact_colour(table.params, codes);
        const Codes found = interpolated(table.lut, codes);
        for (std::size_t i = 0; i < 3; ++i) {
            if (std::abs(static_cast<float>(found[i]) - exact[i]) > tolerance) return true;
        }
        return false;
    });
}

// Calls work({red, green, blue}) for each point of a cube.
template <class Work>
void for_each_in_cube(std::uint32_t side, const Work& work) {
    platform::in_parallel(side, [&](std::uint32_t blue) {
        for (std::uint32_t green = 0; green < side; ++green) {
            for (std::uint32_t red = 0; red < side; ++red) work(Codes{red, green, blue});
        }
    });
}

std::uint32_t exactly_mapped(const ToneMapTable& table, const Codes& codes) {
    const std::uint32_t key = codes[0] | codes[1] << 8 | codes[2] << 16;
    const std::uint64_t mark = key | 0x80000000U;
    auto& slot = table.exact_cache[(key * 3635633U >> 8) % table.exact_cache.size()];
    const std::uint64_t known = slot.load(std::memory_order_relaxed);
    if (known >> 32 == mark) return static_cast<std::uint32_t>(known);
    const std::uint32_t mapped = packed(rounded(exact_colour(table.params, codes)));
    slot.store(mark << 32 | mapped, std::memory_order_relaxed);
    return mapped;
}

}  // namespace

ToneMapTable build_tonemap_table(ToneMapParams params) {
    const auto start = std::chrono::steady_clock::now();
    ToneMapTable table{.params = std::move(params)};
    if (!table.params.identity) {
        table.lut.resize(points * points * points);
        for_each_in_cube(points, [&](const Codes& at) {
            table.lut[point_index(at)] =
                exact_colour(table.params, {at[0] * step, at[1] * step, at[2] * step});
        });
        table.cell_flags.resize(cells * cells * cells);
        for_each_in_cube(cells,
                         [&](const Codes& at) { table.cell_flags[cell_index(at)] = strays(table, at); });
        table.exact_cache = std::vector<std::atomic<std::uint64_t>>(65536);
    }
    table.build_ms =
        std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
    return table;
}

std::uint32_t mapped_pixel(const ToneMapTable& table, std::uint32_t pixel) {
    if (table.params.identity) return pixel;
    const Codes codes{pixel >> 2 & 255, pixel >> 12 & 255, pixel >> 22 & 255};
    const auto cell = [](std::uint32_t code) { return std::min(code / step, cells - 1); };
    const bool exact = table.cell_flags[cell_index({cell(codes[0]), cell(codes[1]), cell(codes[2])})] != 0;
    return (exact ? exactly_mapped(table, codes) : packed(interpolated(table.lut, codes))) |
           (pixel & 0xC0000000U);
}

}  // namespace qv::windows
