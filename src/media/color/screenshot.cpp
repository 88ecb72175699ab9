#include "src/media/color/screenshot.h"

#include <cstdint>
#include <utility>

#include "platform/clipboard.h"
#include "platform/files.h"
#include "src/media/color/png_reader.h"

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
    QV_TRY(const RgbaImage image, decode_png(png, INT32_MAX / RgbaImage::channels));
    Bytes bitmap = bitmap_head(image.size.width, image.size.height);
    bitmap.reserve(bitmap.size() + image.pixels.size());
    const std::size_t stride = image.size.width * RgbaImage::channels;
    for (std::size_t end = image.pixels.size(); end > 0; end -= stride) {
        for (std::size_t at = end - stride; at < end; at += RgbaImage::channels) {
            for (const std::size_t channel : {2U, 1U, 0U, 3U}) bitmap.push_back(image.pixels[at + channel]);
        }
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
