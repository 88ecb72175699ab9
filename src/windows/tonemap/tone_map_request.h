// How mpv maps the brightness of the film that plays, for whoever shows pictures of the same film beside it.
#pragma once

#include <array>
#include <optional>
#include <string>

#include "src/windows/mpv/mpv.h"
#include "src/windows/tonemap/colour_space.h"
#include "src/windows/tonemap/layer_target.h"

namespace qv::windows {

// Luminances are nits; 0 stands for one that nobody knows. The other numbers are mpv's options of these
// names.
struct CellToneMapRequest {
    std::string tone_mapping;
    std::string gamut_mapping_mode;
    std::optional<Primaries> primaries;  // of the display on which the film was graded
    float source_max_luma = 0;
    float source_min_luma = 0;
    float max_cll = 0;
    std::array<float, 3> scene_max{};
    float target_max = 0;
    float target_min = 0;
    float film_strength = 0;
    float contrast_recovery = 0;
    float knee_adaptation = 0;
    float knee_minimum = 0;
    float knee_maximum = 0;
    float knee_default = 0;
    float slope_tuning = 0;
    float slope_offset = 0;
    float spline_contrast = 0;
    bool dynamic_metadata = false;  // mpv follows the brightness of each scene
    bool inverse_tone_mapping = false;
    bool target_gamut_set = false;

    bool operator==(const CellToneMapRequest&) const = default;
};

// Nothing unless a PQ film is drawn as PQ.
std::optional<CellToneMapRequest> read_tone_mapping(const Mpv& mpv, const LayerTarget& target);

// What of it the player cannot do itself; such pictures stay as they are. Nothing when it can do all.
std::optional<std::string> tone_map_mismatch(const CellToneMapRequest& request);

}  // namespace qv::windows
