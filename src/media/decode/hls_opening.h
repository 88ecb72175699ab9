// FFmpeg's avformat_open_input, but safe with HLS links that name an empty playlist.
//
// FFmpeg 5.1 makes a context for each playlist, but does not open that of an empty one. If it is one of
// sound, FFmpeg reads from it all the same, and crashes for want of a format. So each context that it makes
// while it opens an HLS link begins with a format that has nothing to read.
//
// To make one, it calls av_opt_set_defaults. The system looks for that function in this program first, and
// finds ours, since src/media/CMakeLists.txt has it exported from every program with this library.
#pragma once

#include "src/media/decode/libav.h"

namespace qv::media {

// Only after init_media_libraries.
int open_input(AVFormatContext** context, const char* address, const AVInputFormat* format,
               AVDictionary** options);

}  // namespace qv::media
