// Radio stations and television channels whose server is away for a moment: see broadcasts.cpp.
#pragma once

#include "src/media/decode/libav.h"

namespace qv {

// FFmpeg's avio_read_partial, but at a broadcast's end it waits for more, for 20 s at most.
int read_link(AVIOContext* link, unsigned char* buffer, int size);

// FFmpeg's avio_close, for the links that are read with this.
int close_link(AVIOContext* link);

}  // namespace qv
