#include "src/media/color/png_writer.h"

#include <png.h>

#include "base/assert.h"

namespace qv::media {

namespace {

Result<Bytes> encode(ImageSize size, png_uint_32 format, std::span<const std::byte> samples) {
    QV_ASSERT(samples.size() == size.area() * PNG_IMAGE_PIXEL_SIZE(format));
    png_image image{
        .version = PNG_IMAGE_VERSION, .width = size.width, .height = size.height, .format = format};
    png_alloc_size_t length = PNG_IMAGE_PNG_SIZE_MAX(image);
    Bytes png(length);
    if (::png_image_write_to_memory(&image, png.data(), &length, 0, samples.data(), 0, nullptr) == 0)
        return fail(image.message);
    png.resize(length);
    return png;
}

}  // namespace

Result<Bytes> encode_rgba8_png(ImageSize size, std::span<const std::uint8_t> samples) {
    return encode(size, PNG_FORMAT_RGBA, std::as_bytes(samples));
}

Result<Bytes> encode_rgb16_png(ImageSize size, std::span<const std::uint16_t> samples) {
    return encode(size, PNG_FORMAT_LINEAR_RGB, std::as_bytes(samples));
}

}  // namespace qv::media
