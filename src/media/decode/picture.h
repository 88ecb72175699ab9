// Small pictures of frames, encoded.
#pragma once

#include "base/bytes.h"

namespace qv::media {

// What is made of one frame.
struct FramePictures {
    double time = 0;  // 0 for a frame without one
    Bytes jpeg;       // sRGB; HDR is tone-mapped
    Bytes pq_jpeg;    // the PQ signal in BT.2020; empty unless the video is HDR and it was asked for
    bool operator==(const FramePictures&) const = default;
};

// What a request is answered with.
struct Picture {
    double time = 0;  // of its frame, in seconds; for a storyboard's cell, the cell's index
    Bytes jpeg;
};

// What the interface receives: the time as a little-endian IEEE 754 double, then the JPEG.
Bytes picture_answer(const Picture& picture);

}  // namespace qv::media
