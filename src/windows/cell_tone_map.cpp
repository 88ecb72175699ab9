#include "src/windows/cell_tone_map.h"

#include <fmt/core.h>

#include <initializer_list>
#include <utility>

#include "base/numbers.h"
#include "platform/log.h"
#include "src/windows/tone_curve.h"

namespace qv::windows {

namespace {

std::string list_of(std::initializer_list<float> numbers) {
    std::string text;
    for (const float number : numbers) {
        text += (text.empty() ? "" : ", ") + shortest_decimal_with_point(number);
    }
    return "[" + text + "]";
}

std::string mastering_text(const ToneMapRequest& request) {
    if (!request.primaries) return "as the container";
    const auto& [red, green, blue, white] = *request.primaries;
    return fmt::format("[{}, {}, {}, {}]", list_of({red.x, red.y}), list_of({green.x, green.y}),
                       list_of({blue.x, blue.y}), list_of({white.x, white.y}));
}

std::string text_of(const ToneMapRequest& request) {
    const ToneCurve curve = build_tone_curve(request);
    const auto missing = tone_mapping_option_text(request);
    return fmt::format(
        "{} (curve {:.0f} -> {:.0f} nits; source max-luma {:.0f} min-luma {:.4f} max-cll {:.0f} scene-max "
        "{}, "
        "mastering {}, target max {:.0f} min {:.4f}, tone-mapping {}, film {}, contrast recovery {}, gamut "
        "{}{})",
        curve.identity     ? "none"
        : curve.maps_gamut ? "as mpv's, with its gamut map"
                           : "as mpv's",
        pq_to_nits(curve.source_peak), pq_to_nits(curve.target_peak), request.source_max_luma,
        request.source_min_luma, request.max_cll,
        list_of({request.scene_max[0], request.scene_max[1], request.scene_max[2]}), mastering_text(request),
        request.target_max, request.target_min, request.tone_mapping, shortest_decimal(request.film_strength),
        shortest_decimal(request.contrast_recovery), request.gamut_mapping_mode,
        missing ? "; NOT reproduced: " + *missing + ", the cells stay unmapped" : "");
}

}  // namespace

void follow_tone_mapping(const Mpv& mpv, const LayerTarget& target, platform::Locked<CellToneMap>& kept) {
    CellToneMap now{mpv.text("path").value_or(""), read_tone_mapping(mpv, target)};
    const CellToneMap before = kept.get();
    if (now == before) return;
    if (now.request) {
        platform::log_line("[qvui preview] cell tone map: {}", text_of(*now.request));
    } else if (before.request) {
        platform::log_line("[qvui preview] cell tone map: none (not a PQ file drawn as PQ)");
    }
    kept.set(std::move(now));
}

}  // namespace qv::windows
