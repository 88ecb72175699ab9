#include "src/system/players/player_icon.h"

#include <algorithm>

#include "base/digest.h"
#include "platform/desktop_programs.h"
#include "platform/files.h"
#include "src/media/color/png_reader.h"
#include "src/media/color/png_writer.h"

namespace qv::system {

namespace {

using media::ImageSize;
using media::RgbaImage;

constexpr std::uint32_t icon_side = 48;
constexpr std::size_t max_source_pixels = std::size_t{2048} * 2048;
constexpr std::uint64_t max_source_bytes = 8 << 20;
constexpr std::size_t channels = RgbaImage::channels;
constexpr std::size_t alpha = 3;

// Colours are resampled with premultiplied alpha, or those of invisible pixels would show at the edges.
RgbaImage resize(const RgbaImage& image, ImageSize size) {
    constexpr std::size_t rgb = media::RgbImage::channels;
    media::RgbImage colours(image.size);
    media::RgbImage opacity(image.size);
    for (std::size_t pixel = 0; pixel < image.size.area(); ++pixel) {
        const std::uint8_t* from = &image.pixels[pixel * channels];
        for (std::size_t c = 0; c < rgb; ++c) {
            colours.pixels[pixel * rgb + c] = static_cast<std::uint8_t>((from[c] * from[alpha] + 127) / 255);
        }
        opacity.pixels[pixel * rgb] = from[alpha];
    }
    colours = media::resize(colours, size, media::ResizeFilter::triangle);
    opacity = media::resize(opacity, size, media::ResizeFilter::triangle);

    RgbaImage result{size, Bytes(size.area() * channels)};
    for (std::size_t pixel = 0; pixel < size.area(); ++pixel) {
        std::uint8_t* to = &result.pixels[pixel * channels];
        to[alpha] = opacity.pixels[pixel * rgb];
        if (to[alpha] == 0) continue;
        for (std::size_t c = 0; c < rgb; ++c) {
            to[c] =
                static_cast<std::uint8_t>(std::min(255, colours.pixels[pixel * rgb + c] * 255 / to[alpha]));
        }
    }
    return result;
}

Result<Bytes> icon_png(const std::filesystem::path& file) {
    QV_TRY(const std::string png, platform::read_file(file, max_source_bytes));
    QV_TRY(RgbaImage image, media::decode_png(png, max_source_pixels));
    const std::uint32_t longer = std::max(image.size.width, image.size.height);
    const auto scaled = [&](std::uint32_t side) { return std::max(1U, side * icon_side / longer); };
    if (longer != icon_side) image = resize(image, {scaled(image.size.width), scaled(image.size.height)});
    return media::encode_rgba8_png(image.size, image.pixels);
}

}  // namespace

std::optional<std::string> icon_data_url(const std::string& icon) {
    const auto file = platform::find_png_icon(icon, icon_side);
    if (!file) return std::nullopt;
    const auto png = icon_png(*file);
    if (!png) return std::nullopt;
    return "data:image/png;base64," + base64(*png);
}

}  // namespace qv::system
