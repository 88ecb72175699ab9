// Maps one colour of a film to the display, exactly as mpv draws it. Costs dozens of powers: for pictures
// there is tone_map_table.h.
#pragma once

#include "src/windows/tonemap/tone_curve.h"

namespace qv::windows {

// Both are PQ codes of BT.2020. For any thread.
Colour eval_tonemap(const ToneMapParams& params, const Colour& codes);

}  // namespace qv::windows
