#include "src/media/color/png_reader.h"

#include <png.h>

namespace qv::media {

Result<RgbaImage> decode_png(ByteView png, std::size_t max_pixels) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    if (::png_image_begin_read_from_memory(&image, png.data(), png.size()) == 0) return fail(image.message);
    const ImageSize size{image.width, image.height};
    if (size.area() > max_pixels) {
        ::png_image_free(&image);
        return fail("the picture is too large", ErrorKind::too_large);
    }
    image.flags |= PNG_IMAGE_FLAG_16BIT_sRGB;  // libpng would take 16 bits for linear light
    image.format = PNG_FORMAT_RGBA;
    RgbaImage result{size, Bytes(size.area() * RgbaImage::channels)};
    if (::png_image_finish_read(&image, nullptr, result.pixels.data(), 0, nullptr) == 0) {
        return fail(image.message);
    }
    return result;
}

}  // namespace qv::media
