// Pictures as PNG files in memory.
#pragma once

#include <cstdint>
#include <span>

#include "base/bytes.h"
#include "base/result.h"
#include "src/media/color/rgb_image.h"

namespace qv::media {

// Rows from the top, without padding.
Result<Bytes> encode_rgba8_png(ImageSize size, std::span<const std::uint8_t> samples);
Result<Bytes> encode_rgb16_png(ImageSize size, std::span<const std::uint16_t> samples);

}  // namespace qv::media
