#include "src/media/screenshot.h"

#include <png.h>

#include <cstdint>
#include <utility>

#include "platform/clipboard.h"
#include "platform/files.h"

namespace qv::media {

namespace {

void add(Bytes& bytes, std::uint32_t value, int size) {
    for (int i = 0; i < size; ++i) bytes.push_back(static_cast<std::uint8_t>(value >> (8 * i)));
}

// The rows lie upside down, each pixel as blue, green, red and alpha.
Bytes bitmap_head(std::uint32_t width, std::uint32_t height) {
    constexpr std::uint32_t file_head = 14;
    constexpr std::uint32_t picture_head = 40;
    const std::uint32_t pixels = width * height * 4;
    Bytes head{'B', 'M'};
    add(head, file_head + picture_head + pixels, 4);
    add(head, 0, 4);
    add(head, file_head + picture_head, 4);
    add(head, picture_head, 4);
    add(head, width, 4);
    add(head, height, 4);
    add(head, 1, 2);   // planes
    add(head, 32, 2);  // bits for each pixel
    add(head, 0, 4);   // not compressed
    add(head, pixels, 4);
    head.resize(file_head + picture_head);
    return head;
}

}  // namespace

Result<Bytes> bitmap_of_png(ByteView png) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    if (::png_image_begin_read_from_memory(&image, png.data(), png.size()) == 0) return fail(image.message);
    image.flags |= PNG_IMAGE_FLAG_16BIT_sRGB;  // libpng would take 16 bits for linear light
    image.format = PNG_FORMAT_BGRA;
    if (PNG_IMAGE_SIZE(image) > INT32_MAX) {
        ::png_image_free(&image);
        return fail("the picture is too large", ErrorKind::too_large);
    }
    Bytes bitmap = bitmap_head(image.width, image.height);
    const std::size_t head = bitmap.size();
    bitmap.resize(head + PNG_IMAGE_SIZE(image));
    const int upside_down = -static_cast<int>(PNG_IMAGE_ROW_STRIDE(image));
    if (::png_image_finish_read(&image, nullptr, &bitmap[head], upside_down, nullptr) == 0) {
        return fail(image.message);
    }
    return bitmap;
}

Result<> move_screenshot_to_clipboard(const std::filesystem::path& file) {
    QV_TRY(const std::string png, platform::read_file(file));
    QV_TRY(Bytes bitmap, bitmap_of_png(png));
    std::vector<platform::ClipboardForm> forms{{"image/png", Bytes(png.begin(), png.end())}};
    forms.push_back({"image/bmp", std::move(bitmap)});
    QV_TRY(platform::put_on_clipboard(std::move(forms)));
    static_cast<void>(platform::remove_file(file));  // the viewer has what he asked for
    return {};
}

}  // namespace qv::media
