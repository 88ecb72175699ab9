#include "src/media/color/hdr_conversion.h"

#include <cmath>

#include "base/numbers.h"
#include "base/transfer_functions.h"

namespace qv::media {
namespace {

using Pixel = std::array<float, 3>;
using Matrix = std::array<Pixel, 3>;  // rows

constexpr Matrix bt709_to_bt2020{{{0.627404F, 0.329283F, 0.043313F},
                                  {0.069097F, 0.919541F, 0.011362F},
                                  {0.016391F, 0.088013F, 0.895595F}}};
constexpr Matrix bt2020_to_bt709{{{1.660491F, -0.587641F, -0.072850F},
                                  {-0.124550F, 1.132900F, -0.008350F},
                                  {-0.018151F, -0.100579F, 1.118730F}}};
constexpr Matrix ipt_to_lms{
    {{1, 0.097569F, 0.205226F}, {1, -0.113876F, 0.133217F}, {1, 0.032615F, -0.676887F}}};
constexpr float own_share = 0.98F / 0.94F;
constexpr float other_share = -0.02F / 0.94F;
constexpr Matrix undo_crosstalk{{{own_share, other_share, other_share},
                                 {other_share, own_share, other_share},
                                 {other_share, other_share, own_share}}};
constexpr Matrix lms_to_bt2020{{{3.436607F, -2.506452F, 0.069845F},
                                {-0.791330F, 1.983600F, -0.192271F},
                                {-0.025950F, -0.098914F, 1.124864F}}};

// In linear light, where 1 is 10,000 cd/m². Dolby Vision is shown without its reshaping metadata, which
// leaves it darker.
constexpr float reference_white = 0.0203F;
constexpr float dolby_vision_white = 0.006F;
constexpr float dolby_vision_gain = reference_white / dolby_vision_white;

constexpr std::array<std::array<float, 4>, 4> bayer{
    {{0, 8, 2, 10}, {12, 4, 14, 6}, {3, 11, 1, 9}, {15, 7, 13, 5}}};

Pixel multiply(const Matrix& matrix, const Pixel& pixel) {
    const auto dot = [&](const Pixel& row) {
        return row[0] * pixel[0] + row[1] * pixel[1] + row[2] * pixel[2];
    };
    return {dot(matrix[0]), dot(matrix[1]), dot(matrix[2])};
}

template <class Function>
Pixel each_channel(const Pixel& pixel, Function function) {
    return {function(pixel[0]), function(pixel[1]), function(pixel[2])};
}

// NaN, which the PQ curve makes of extreme chroma, becomes 0.
float clamp_to_unit(float value) { return std::fmin(std::fmax(value, 0.0F), 1.0F); }

// R'G'B', or L'M'S' for Dolby Vision.
Pixel signal_at(const HdrFrame& frame, std::size_t offset) {
    const auto sample = [&](std::size_t plane) {
        return static_cast<float>(frame.planes[plane][offset]) / 65535;
    };
    float y = sample(0);
    float cb = sample(1) - 0.5F;
    float cr = sample(2) - 0.5F;
    if (frame.transfer == TransferKind::dolby_vision) return multiply(ipt_to_lms, {y, cb, cr});
    if (!frame.full_range) {
        y = (y - 16.0F / 255) / (219.0F / 255);
        cb /= 224.0F / 255;
        cr /= 224.0F / 255;
    }
    const float kr = frame.bt709_primaries ? 0.2126F : 0.2627F;
    const float kb = frame.bt709_primaries ? 0.0722F : 0.0593F;
    return {y + 2 * (1 - kr) * cr, y - 2 * (kb * (1 - kb) * cb + kr * (1 - kr) * cr) / (1 - kr - kb),
            y + 2 * (1 - kb) * cb};
}

Pixel to_linear(TransferKind transfer, const Pixel& signal) {
    if (transfer == TransferKind::hlg) return each_channel(signal, hlg_to_linear);
    const Pixel light = each_channel(signal, pq_to_linear);
    return transfer == TransferKind::pq ? light : multiply(lms_to_bt2020, multiply(undo_crosstalk, light));
}

bool is_bt2020(const HdrFrame& frame) {
    return frame.transfer == TransferKind::dolby_vision || !frame.bt709_primaries;
}

// IEC 61966-2-1.
float linear_to_srgb(float light) {
    const float c = clamp_to_unit(light);
    return c <= 0.0031308F ? 12.92F * c : 1.055F * std::pow(c, 1 / 2.4F) - 0.055F;
}

Pixel sdr_pixel(const HdrFrame& frame, const Pixel& signal) {
    const float white = frame.transfer == TransferKind::dolby_vision ? dolby_vision_white : reference_white;
    const Pixel mapped = each_channel(to_linear(frame.transfer, signal), [white](float light) {
        const float x = std::fmax(light, 0.0F) / white;
        return x * (1 + x / 16) / (1 + x);
    });
    return each_channel(is_bt2020(frame) ? multiply(bt2020_to_bt709, mapped) : mapped, linear_to_srgb);
}

Pixel pq_pixel(const HdrFrame& frame, const Pixel& signal) {
    if (frame.transfer == TransferKind::pq && is_bt2020(frame)) return signal;
    const Pixel light = to_linear(frame.transfer, signal);
    const float gain = frame.transfer == TransferKind::dolby_vision ? dolby_vision_gain : 1;
    return each_channel(is_bt2020(frame) ? light : multiply(bt709_to_bt2020, light),
                        [gain](float channel) { return linear_to_pq(clamp_to_unit(channel * gain)); });
}

enum class Dither { none, ordered };

RgbImage convert(const HdrFrame& frame, Pixel (*convert_pixel)(const HdrFrame&, const Pixel&),
                 Dither dither) {
    RgbImage image(frame.size);
    std::uint8_t* output = image.pixels.data();
    for (std::size_t y = 0; y < frame.size.height; ++y) {
        for (std::size_t x = 0; x < frame.size.width; ++x) {
            const float offset = dither == Dither::ordered ? (bayer[y % 4][x % 4] + 0.5F) / 16 - 0.5F : 0;
            for (const float channel : convert_pixel(frame, signal_at(frame, y * frame.stride + x))) {
                *output++ = round_to_integer<std::uint8_t>(clamp_to_unit(channel) * 255 + offset);
            }
        }
    }
    return image;
}

}  // namespace

RgbImage tone_map_to_sdr(const HdrFrame& frame) { return convert(frame, sdr_pixel, Dither::none); }

RgbImage to_pq_image(const HdrFrame& frame) { return convert(frame, pq_pixel, Dither::ordered); }

}  // namespace qv::media
