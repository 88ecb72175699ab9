// The PQ picture of a thumbnail as the pixels of a 10-bit swap chain.
#pragma once

#include <cstdint>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "src/media/color/rgb_image.h"

namespace qv::media {

// A part of a picture, in fractions of its width and height. Without an area it reaches to the far corner.
struct UnitRect {
    double x = 0, y = 0, width = 1, height = 1;
};

// Which channel takes the lowest ten bits of a word. The top two bits are always set.
enum class ChannelOrder { red_first, blue_first };

struct PackedPixels {
    ImageSize size;                    // at least 1 by 1
    std::vector<std::uint32_t> words;  // rows from the top, without padding
};

// Fails with "the PQ cell: …" when the picture does not decode.
Result<PackedPixels> pack_pq_cell_words(ByteView pq_jpeg, UnitRect part, ChannelOrder order);

}  // namespace qv::media
