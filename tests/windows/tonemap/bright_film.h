#pragma once

#include "src/windows/tonemap/tone_map_request.h"

namespace qv::windows {

// A film graded at 4000 nits on a display of 600, with mpv's own options.
inline CellToneMapRequest bright_film() {
    return {.tone_mapping = "auto",
            .gamut_mapping_mode = "auto",
            .source_max_luma = 4000,
            .source_min_luma = 0.005F,
            .target_max = 600,
            .film_strength = 0.3F,
            .knee_adaptation = 0.4F,
            .knee_minimum = 0.1F,
            .knee_maximum = 0.8F,
            .knee_default = 0.4F,
            .slope_tuning = 1.5F,
            .slope_offset = 0.2F,
            .spline_contrast = 0.5F};
}

}  // namespace qv::windows
