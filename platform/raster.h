// Paints rectangles into memory, for machines whose processor does the drawing. For platform/ only.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/scene.h"

namespace qv::platform {

// Rows of bgra8 words, `stride` words apart.
struct PixelView {
    std::uint32_t* data = nullptr;
    std::size_t stride = 0;
    Size size;
    std::uint32_t* row(int y) const { return data + stride * static_cast<std::size_t>(y); }
};

// Paints one quad over what is there. `source` holds the swap chain's frame when the quad shows one.
void paint(const PixelView& target, const Quad& quad, const PixelView& source);

}  // namespace qv::platform
