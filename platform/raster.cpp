#include "platform/raster.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <span>
#include <vector>

namespace qv::platform {

namespace {

constexpr std::uint32_t even = 0x00ff00ff;  // every other channel: two are reckoned at once
constexpr std::uint32_t whole = 256;

// a where `share` is 0, b where it is 256.
std::uint32_t mix(std::uint32_t a, std::uint32_t b, std::uint32_t share) {
    const std::uint32_t low = (((a & even) * (whole - share) + (b & even) * share) >> 8U) & even;
    const std::uint32_t high = ((a >> 8U) & even) * (whole - share) + ((b >> 8U) & even) * share;
    return low | (high & ~even);
}

std::uint32_t word_of(const Colour& colour) {
    const auto channel = [](float value) {
        return static_cast<std::uint32_t>(std::lround(std::clamp(value, 0.0F, 1.0F) * 255));
    };
    return 0xff000000U | channel(colour.red) << 16U | channel(colour.green) << 8U | channel(colour.blue);
}

// Where the pixels of a row or column fall in the source: between `at` and the next, at `share` of the way.
struct Step {
    int at;
    int next;
    std::uint32_t share;
};

std::vector<Step> steps(int first, int count, float from, float to, int source) {
    std::vector<Step> result(static_cast<std::size_t>(count));
    const float ratio = static_cast<float>(source) / (to - from);
    for (int i = 0; i < count; ++i) {
        const float place = (static_cast<float>(first + i) + 0.5F - from) * ratio - 0.5F;
        const float inside = std::clamp(place, 0.0F, static_cast<float>(source - 1));
        const int at = static_cast<int>(inside);
        result[static_cast<std::size_t>(i)] = {
            at, std::min(at + 1, source - 1),
            static_cast<std::uint32_t>(std::lround((inside - static_cast<float>(at)) * whole))};
    }
    return result;
}

// The columns from `first` to `last`. Neighbours in memory, so the compiler takes several at once.
void mix_rows(std::span<std::uint32_t> result, const std::uint32_t* upper, const std::uint32_t* lower,
              int first, int last, std::uint32_t share) {
    const auto end = static_cast<std::size_t>(last) + 1;
    for (auto x = static_cast<std::size_t>(first); x < end; ++x) result[x] = mix(upper[x], lower[x], share);
}

void stretch_row(std::span<std::uint32_t> line, const std::uint32_t* row, std::span<const Step> across) {
    for (std::size_t x = 0; x < line.size(); ++x)
        line[x] = mix(row[across[x].at], row[across[x].next], across[x].share);
}

bool between_pixels(const Step& step) { return step.share != 0; }

}  // namespace

void paint(const PixelView& target, const Quad& quad, const PixelView& source) {
    const Rect& seen = quad.seen;
    const auto width = static_cast<std::size_t>(seen.width);
    const Colour* const colour = std::get_if<Colour>(&quad.content);
    if (!colour && source.size.empty()) return;

    std::vector<std::uint32_t> line(width, colour ? word_of(*colour) : 0);
    std::vector<std::uint32_t> between(static_cast<std::size_t>(source.size.width));
    std::vector<Step> across;
    std::vector<Step> down;
    bool scaled = false;
    if (!colour) {
        across = steps(seen.x, seen.width, quad.place.left, quad.place.right, source.size.width);
        down = steps(seen.y, seen.height, quad.place.top, quad.place.bottom, source.size.height);
        scaled = std::ranges::any_of(across, between_pixels) ||
                 across.back().at - across.front().at != seen.width - 1;
    }
    const float opacity = quad.opacity * (colour ? std::clamp(colour->alpha, 0.0F, 1.0F) : 1.0F);

    for (int y = 0; y < seen.height; ++y) {
        std::uint32_t* const to = target.row(seen.y + y) + seen.x;
        const std::uint32_t* from = line.data();
        if (!colour) {
            const Step& step = down[static_cast<std::size_t>(y)];
            const std::uint32_t* const upper = source.row(step.at);
            const std::uint32_t* const lower = source.row(step.next);
            if (scaled) {
                mix_rows(between, upper, lower, across.front().at, across.back().next, step.share);
                stretch_row(line, between.data(), across);
            } else if (between_pixels(step)) {
                for (std::size_t x = 0; x < width; ++x)
                    line[x] = mix(upper[across[x].at], lower[across[x].at], step.share);
            } else {
                from = upper + across.front().at;
            }
        }

        if (quad.round.empty()) {
            if (opacity >= 1) {
                std::memcpy(to, from, width * sizeof *to);
            } else {
                const auto share = static_cast<std::uint32_t>(std::lround(opacity * whole));
                for (std::size_t x = 0; x < width; ++x) to[x] = mix(to[x], from[x], share);
            }
            continue;
        }
        const float centre = static_cast<float>(seen.y + y) + 0.5F;
        for (std::size_t x = 0; x < width; ++x) {
            float share = opacity;
            for (const RoundedBox& round : quad.round)
                share *= round.coverage(static_cast<float>(seen.x) + static_cast<float>(x) + 0.5F, centre);
            to[x] = mix(to[x], from[x], static_cast<std::uint32_t>(std::lround(share * whole)));
        }
    }
}

}  // namespace qv::platform
