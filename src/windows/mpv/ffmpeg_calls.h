// Lets mpv open HLS links that name an empty playlist (src/media/decode/hls_opening.h), and seek in those
// whose segments are MP4 (hls_seeking.h) and to the keyframes of MPEG-TS films (keyframe_seeking.h). Live HLS
// goes on when its server was away for a moment.
//
// libmpv asks the system for FFmpeg's functions by name, and the system looks in this program first. There it
// finds those in ffmpeg_calls.cpp, since src/CMakeLists.txt exports them, and for all other films they hand
// the call on.
#pragma once

#include "platform/library.h"

namespace qv::windows {

// Has the calls of this libmpv handed on to the FFmpeg that it has loaded. Before its first film.
void hand_on_ffmpeg_calls(const platform::Library& libmpv);

}  // namespace qv::windows
