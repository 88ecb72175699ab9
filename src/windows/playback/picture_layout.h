// How large the film is and how mpv lays it out, as mpv's properties report it.
#pragma once

#include <span>

#include "src/windows/mpv/mpv.h"
#include "src/windows/playback/picture_state.h"

namespace qv::windows {

// Brings `size` and `layout` up to date.
void follow_picture_layout(const Mpv& mpv, PictureState& picture);

// The properties that this reads.
std::span<const char* const> picture_layout_properties();

}  // namespace qv::windows
