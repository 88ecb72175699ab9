#include "src/windows/tonemap/tone_map.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <string>

#include "src/windows/tonemap/tone_map_table.h"
#include "tests/windows/tonemap/bright_film.h"

namespace qv::windows {
namespace {

constexpr Primaries p3{{0.68F, 0.32F}, {0.265F, 0.69F}, {0.15F, 0.06F}, d65};

void expect_near(const Colour& colour, const Colour& expected, const std::string& about) {
    for (std::size_t i = 0; i < 3; ++i) EXPECT_NEAR(colour[i], expected[i], 0.0005F) << about << ", " << i;
}

// The expected colours were worked out by another program, in double precision and with the cusps found by
// trying all.
TEST(ToneMap, MapsColoursAsTheModelSays) {
    const auto with = [](auto change) {
        CellToneMapRequest request = bright_film();
        change(request);
        return build_tonemap_curve(request);
    };
    const ToneMapParams plain = with([](auto&) {});
    expect_near(eval_tonemap(plain, {0.7F, 0.3F, 0.2F}), {0.6170F, 0.2822F, 0.1561F}, "red");
    expect_near(eval_tonemap(plain, {0.9F, 0.6F, 0.2F}), {0.7343F, 0.4910F, 0.2508F}, "a bright orange");
    const ToneMapParams grey_black = with([](auto& request) { request.target_min = 0.05F; });
    expect_near(eval_tonemap(grey_black, {0, 0, 0}), {0.0461F, 0.0461F, 0.0461F}, "black on grey");
    expect_near(eval_tonemap(grey_black, {0.3F, 0.8F, 0.5F}), {0.4017F, 0.6605F, 0.4051F}, "green on grey");
    const ToneMapParams graded = with([](auto& request) { request.primaries = p3; });
    expect_near(eval_tonemap(graded, {0.7F, 0.3F, 0.2F}), {0.6178F, 0.3457F, 0.1777F}, "red beyond P3");
    expect_near(eval_tonemap(graded, {0.2F, 0.3F, 0.7F}), {0.3130F, 0.2728F, 0.5920F}, "blue beyond P3");
}

TEST(ToneMap, KeepsGreysInOrderUpToTheDisplaysPeak) {
    for (const char* curve : {"spline", "clip"}) {
        for (const auto& primaries : {std::optional<Primaries>(), std::optional(p3)}) {
            CellToneMapRequest request = bright_film();
            request.tone_mapping = curve;
            request.primaries = primaries;
            const ToneMapParams params = build_tonemap_curve(request);
            float before = 0;
            for (int step = 0; step <= 200; ++step) {
                const float code = params.in_max * static_cast<float>(step) / 200;
                const Colour grey = eval_tonemap(params, {code, code, code});
                EXPECT_GE(grey[1], before - 1e-4F) << curve << " at " << code;
                EXPECT_NEAR(grey[0], grey[1], 0.001F) << curve << " at " << code;
                EXPECT_NEAR(grey[2], grey[1], 0.001F) << curve << " at " << code;
                before = grey[1];
            }
            if (!params.curve.empty()) {
                EXPECT_NEAR(pq_to_nits(before), 600, 3);
            }
        }
    }
}

std::uint32_t pixel_of(const Colour& colour) {
    std::uint32_t pixel = 0;
    for (std::size_t i = 0; i < 3; ++i) {
        pixel |= static_cast<std::uint32_t>(std::lround(colour[i] * 1023)) << (10 * i);
    }
    return pixel;
}

TEST(ToneMapTable, StaysCloseToTheExactColours) {
    CellToneMapRequest request = bright_film();
    request.primaries = p3;
    const ToneMapTable table = build_tonemap_table(build_tonemap_curve(request));
    const auto exact = std::ranges::count(table.cell_flags, 1);
    EXPECT_GT(exact, 0);
    EXPECT_LT(exact, std::ssize(table.cell_flags) / 10);

    int far = 0;
    int count = 0;
    for (std::uint32_t red = 0; red < 256; red += 3) {
        for (std::uint32_t green = 0; green < 256; green += 3) {
            for (std::uint32_t blue = 0; blue < 256; blue += 3, ++count) {
                const std::uint32_t pixel = red << 2 | green << 12 | blue << 22 | 0xC0000000U;
                const std::uint32_t mapped = mapped_pixel(table, pixel);
                ASSERT_EQ(mapped_pixel(table, pixel), mapped);
                ASSERT_EQ(mapped >> 30, 3U);
                const std::uint32_t expected = pixel_of(eval_tonemap(
                    table.params, {static_cast<float>(red) / 255, static_cast<float>(green) / 255,
                                   static_cast<float>(blue) / 255}));
                for (int shift = 0; shift < 30; shift += 10) {
                    const int difference = std::abs(static_cast<int>(mapped >> shift & 1023) -
                                                    static_cast<int>(expected >> shift & 1023));
                    if (difference > 4) ++far;
                }
            }
        }
    }
    // Only three colours of each cube decide whether it counts as close.
    EXPECT_LT(far, count / 1000);
}

TEST(ToneMapTable, LeavesAllWhereNothingNeedsMapping) {
    CellToneMapRequest request = bright_film();
    request.source_max_luma = request.target_max;
    request.target_min = request.source_min_luma;
    const ToneMapTable table = build_tonemap_table(build_tonemap_curve(request));
    EXPECT_TRUE(table.lut.empty());
    EXPECT_EQ(mapped_pixel(table, 0xDEADBEEF), 0xDEADBEEF);
    EXPECT_EQ(eval_tonemap(table.params, {-1, 0.5F, 2}), (Colour{-1, 0.5F, 2}));
}

}  // namespace
}  // namespace qv::windows
