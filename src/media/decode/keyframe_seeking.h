// FFmpeg's av_seek_frame, but to keyframes in MPEG-TS films.
//
// FFmpeg leads to any packet there. Its decoders then show nothing until the next keyframe, so that jumps
// land up to ten seconds late and none leads back from there, or what they make of the frames before: that of
// HEVC shows grey.
#pragma once

#include <cstdint>

#include "src/media/decode/libav.h"

namespace qv::media {

// Leads to the keyframe at or before the timestamp, or without AVSEEK_FLAG_BACKWARD to the next one, or the
// film's end. Where none is near, it leads where FFmpeg does, and so it does in links, but for those to HEVC.
// Only after init_media_libraries.
int seek_keyframe(AVFormatContext* film, int stream, std::int64_t timestamp, int flags);

}  // namespace qv::media
