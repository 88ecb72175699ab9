// FFmpeg's functions of these names, but able to seek in HLS links whose segments are MP4.
//
// FFmpeg 5.1 is not: after a seek it looks for the next segment where the last one ended, and finds nothing
// more. So a seek in such a link opens it anew, with each playlist beginning at the segment that holds the
// place. The caller keeps the context that he has opened, and gets what the new one reads.
//
// Whoever seeks with them also reads and closes with them. The context's io_open must be able to open the
// link's own address once more. Only after init_media_libraries.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "src/media/decode/libav.h"

namespace qv::media {

int seek_frame(AVFormatContext* context, int stream, std::int64_t timestamp, int flags);
int read_frame(AVFormatContext* context, AVPacket* packet);
void close_input(AVFormatContext** context);

// An HLS playlist without the segments before the one that holds this time, in seconds from the start, or
// before one that lies `further` on. A list of playlists stays as it is.
std::string begin_playlist_at(std::string_view playlist, double time, int further = 0);

}  // namespace qv::media
