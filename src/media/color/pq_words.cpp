#include "src/media/color/pq_words.h"

#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "src/media/color/jpeg.h"

namespace qv::media {
namespace {

struct Span {
    std::uint32_t first, count;
};

Span pixel_span(double start, double length, std::uint32_t side) {
    const auto pixels = [side](double share) { return round_to_integer<std::uint32_t>(share * side); };
    const std::uint32_t first = std::isfinite(start) ? std::min(pixels(start), side - 1) : 0;
    return {first, std::clamp(pixels(length), 1U, side - first)};
}

std::uint32_t to_10_bits(std::uint32_t value) { return value << 2 | value >> 6; }

}  // namespace

Result<PackedPixels> pack_pq_cell_words(ByteView pq_jpeg, UnitRect part, ChannelOrder order) {
    constexpr std::uint32_t opaque = 3U << 30;
    QV_TRY(const RgbImage image, with_context(decode_jpeg(pq_jpeg), "the PQ cell"));
    const bool has_area = part.width > 0 && part.height > 0;
    const Span columns = pixel_span(part.x, has_area ? part.width : 1, image.size.width);
    const Span rows = pixel_span(part.y, has_area ? part.height : 1, image.size.height);
    const std::size_t low = order == ChannelOrder::red_first ? 0 : 2;

    PackedPixels packed{.size = {columns.count, rows.count}};
    packed.words.reserve(packed.size.area());
    for (std::size_t y = rows.first; y < rows.first + rows.count; ++y) {
        for (std::size_t x = columns.first; x < columns.first + columns.count; ++x) {
            const std::uint8_t* pixel = &image.pixels[y * image.stride() + x * RgbImage::channels];
            packed.words.push_back(opaque | to_10_bits(pixel[2 - low]) << 20 | to_10_bits(pixel[1]) << 10 |
                                   to_10_bits(pixel[low]));
        }
    }
    return packed;
}

}  // namespace qv::media
