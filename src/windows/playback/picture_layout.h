// How large the film is and how mpv lays it out, as mpv's properties report it.
#pragma once

#include <span>

#include "src/windows/playback/core_threads.h"

namespace qv::windows {

// Brings `size` and `layout` of the player's PictureState up to date.
void follow_picture_layout(const CoreTask& task);

// The properties that this reads.
std::span<const char* const> picture_layout_properties();

}  // namespace qv::windows
