// What a film's brightness and colours need to fit a display: nothing, or a curve between two ranges, and a
// way for colours that the display's standard does not have.
#pragma once

#include "src/windows/tone_map_request.h"

namespace qv::windows {

struct ToneCurve {
    bool identity = false;    // every colour stays as it is
    bool maps_gamut = false;  // the film was graded with colours outside of BT.2020, or for another white
    // The brightest that goes in and comes out, as PQ codes from 0 to 1.
    float source_peak = 0;
    float target_peak = 0;
};

ToneCurve build_tone_curve(const ToneMapRequest& request);

// Between nits and PQ codes from 0 to 1 (SMPTE ST 2084).
float pq_to_nits(float code);
float nits_to_pq(float nits);

}  // namespace qv::windows
