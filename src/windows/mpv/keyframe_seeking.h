// Jumps in HEVC films that come as MPEG-TS, as from DVB-T2 and Blu-ray. FFmpeg leads them between keyframes
// there, and its decoder shows grey pictures until the next one comes.
#pragma once

#include "src/windows/mpv/mpv.h"

namespace qv::windows {

// Has mpv begin some seconds earlier, and decode up to where the jump leads. For the film that `mpv` has
// opened, before its first jump.
void seek_from_keyframes(const Mpv& mpv);

}  // namespace qv::windows
