// Which colours of a film fit into BT.2020, in which the picture goes to the display.
#pragma once

#include <optional>

#include "src/windows/tonemap/colour_space.h"

namespace qv::windows {

// Whether a film can have been graded with these primaries: they are others than those of BT.2020 and lie
// inside of them, up to a hundredth.
bool is_graded_inside_bt2020(const Primaries& primaries);

// What the primaries and BT.2020 have in common, with its white. Nothing when that is all of them, or when
// too little is left to map by.
std::optional<Primaries> clipped_to_bt2020(const Primaries& primaries);

}  // namespace qv::windows
