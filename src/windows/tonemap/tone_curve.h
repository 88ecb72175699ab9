// What a film's brightness and colours need to fit a display: nothing, or a curve between two ranges, and a
// way for colours that the display's standard does not have. As mpv does it; tone_map.h applies it.
#pragma once

#include <optional>
#include <vector>

#include "src/windows/tonemap/gamut_cusps.h"
#include "src/windows/tonemap/tone_map_request.h"

namespace qv::windows {

// Everything that is no matrix is a PQ code, unless it says otherwise.
struct ToneMapParams {
    bool identity = true;   // every colour stays as it is
    bool tone_map = false;  // brightness changes

    // What the film spans, and the display.
    float in_min = 0, in_max = 0;
    float out_min = 0, out_max = 0;
    // Samples from in_min to in_max. Without any, what lies outside of the two is cut off.
    std::vector<float> curve;

    // How far each colour follows the curve by itself, from 0 to 2, instead of with the brightest one.
    float film = 0;
    // Light at the curve's knee, and which share of it the curve leaves.
    float knee_linear = 0, knee_ratio = 1;

    // The colours in which all is worked out: those of the display on which the film was graded, when the
    // film names them and they are credible; else BT.2020.
    std::optional<Matrix> bt2020_to_mastering;
    Matrix lms_from_rgb{}, rgb_from_lms{}, bt2020_from_lms{};

    // Of a film with colours outside of BT.2020, or another white: all of its colours, and those to keep.
    struct Gamut {
        GamutCusps source, target;
    };
    std::optional<Gamut> gamut;
};

ToneMapParams build_tonemap_curve(const CellToneMapRequest& request);

// Where the curve puts a PQ code.
float apply_tone_curve(const ToneMapParams& params, float code);

}  // namespace qv::windows
