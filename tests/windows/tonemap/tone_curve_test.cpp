#include "src/windows/tonemap/tone_curve.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>

namespace qv::windows {
namespace {

constexpr Primaries p3{{0.68F, 0.32F}, {0.265F, 0.69F}, {0.15F, 0.06F}, d65};
constexpr Primaries nonsense{{0.1F, 0.1F}, {0.1F, 0.1F}, {0.1F, 0.1F}, d65};
constexpr Primaries cie{{0.7347F, 0.2653F}, {0.2738F, 0.7174F}, {0.1666F, 0.0089F}, {0.3333F, 0.3333F}};

TEST(ToneCurve, SpansFromTheFilmToTheDisplay) {
    struct Case {
        const char* about;
        CellToneMapRequest request;
        const char* curve;
    };
    const Case cases[] = {
        {"a film that tells nothing", {.target_max = 1000}, "10000 -> 1000"},
        {"mastered as bright as the display",
         {.source_max_luma = 1000, .target_max = 1000},
         "1000 -> 1000 none"},
        {"the brightest picture counts", {.max_cll = 400, .target_max = 200}, "400 -> 200"},
        {"a scene beyond that",
         {.source_max_luma = 1000, .scene_max = {0, 4000, 0}, .target_max = 1000},
         "4000 -> 1000"},
        {"black above white",
         {.source_max_luma = 10, .source_min_luma = 20, .target_max = 1000},
         "10000 -> 1000"},
        {"a brighter display", {.source_max_luma = 400, .target_max = 1000}, "1000 -> 1000 none"},
        {"another black",
         {.source_max_luma = 1000, .source_min_luma = 0.005F, .target_max = 1000, .target_min = 1},
         "1000 -> 1000"},
        {"the display's own colours",
         {.primaries = bt2020, .source_max_luma = 1000, .target_max = 1000},
         "1000 -> 1000 none"},
        {"colours just outside",
         {.primaries = p3, .source_max_luma = 1000, .target_max = 1000},
         "1000 -> 1000 gamut"},
        {"colours cut off",
         {.gamut_mapping_mode = "clip", .primaries = p3, .source_max_luma = 1000, .target_max = 1000},
         "1000 -> 1000 none"},
        {"impossible colours",
         {.primaries = nonsense, .source_max_luma = 1000, .target_max = 1000},
         "1000 -> 1000 none"},
        {"colours far outside",
         {.primaries = cie, .source_max_luma = 1000, .target_max = 1000},
         "1000 -> 1000 none"},
    };
    for (const auto& [about, request, expected] : cases) {
        const ToneMapParams params = build_tonemap_curve(request);
        EXPECT_EQ(std::to_string(std::lround(pq_to_nits(params.in_max))) + " -> " +
                      std::to_string(std::lround(pq_to_nits(params.out_max))) +
                      (params.gamut ? " gamut" : "") + (params.identity ? " none" : ""),
                  expected)
            << about;
    }
}

}  // namespace
}  // namespace qv::windows
