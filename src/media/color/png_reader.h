// PNG files in memory as pictures.
#pragma once

#include <cstddef>

#include "base/bytes.h"
#include "base/result.h"
#include "src/media/color/rgb_image.h"

namespace qv::media {

// Rows from the top, without padding; each pixel as red, green, blue and alpha.
struct RgbaImage {
    static constexpr std::size_t channels = 4;

    ImageSize size;
    Bytes pixels;
};

// Fails with `too_large`, before anything is decoded, for a picture of more than `max_pixels`.
Result<RgbaImage> decode_png(ByteView png, std::size_t max_pixels);

}  // namespace qv::media
