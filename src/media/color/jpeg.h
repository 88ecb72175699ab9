// JPEG pictures, read and written by libjpeg-turbo. Any thread.
#pragma once

#include "base/bytes.h"
#include "base/result.h"
#include "src/media/color/rgb_image.h"

namespace qv::media {

inline constexpr int frame_jpeg_quality = 78;

// A baseline JPEG without chroma subsampling. Fails with "jpeg: …".
Result<Bytes> encode_rgb_jpeg(const RgbImage& image, int quality = frame_jpeg_quality);

// Reads the header alone.
Result<ImageSize> jpeg_size(ByteView jpeg);

// The bytes may be hostile: a picture of more than 64 megapixels fails with ErrorKind::too_large.
Result<RgbImage> decode_jpeg(ByteView jpeg);

}  // namespace qv::media
