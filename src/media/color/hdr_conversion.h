// HDR frames as 8-bit pictures: tone-mapped for any display, or as a PQ signal for an HDR one. Pure
// functions.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "src/media/color/rgb_image.h"

namespace qv::media {

enum class TransferKind : std::uint8_t {
    sdr,
    pq,            // SMPTE ST 2084
    hlg,           // ARIB STD-B67
    dolby_vision,  // profile 4 or 5, whose samples are IPT-PQ-c2 rather than Y'CbCr
};

// A view of 16-bit planar 4:4:4 samples.
struct HdrFrame {
    ImageSize size;
    std::array<const std::uint16_t*, 3> planes{};
    std::size_t stride = 0;  // in samples
    TransferKind transfer = TransferKind::pq;
    bool bt709_primaries = false;  // otherwise BT.2020
    bool full_range = false;
};

// sRGB, tone-mapped by an extended Reinhard curve that reaches white at four times the reference white.
RgbImage tone_map_to_sdr(const HdrFrame& frame);

// The PQ signal in BT.2020 primaries, with an ordered dither.
RgbImage to_pq_image(const HdrFrame& frame);

}  // namespace qv::media
