// Small pictures in memory: 8-bit RGB. Pure functions.
#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>

#include "base/bytes.h"

namespace qv::media {

struct ImageSize {
    static constexpr std::uint32_t unlimited = std::numeric_limits<std::uint32_t>::max();

    std::uint32_t width = 0;
    std::uint32_t height = 0;

    std::size_t area() const { return std::size_t{width} * height; }
    bool operator==(const ImageSize&) const = default;
};

struct RgbImage {
    static constexpr std::size_t channels = 3;

    // A black one.
    explicit RgbImage(ImageSize image_size) : size(image_size), pixels(image_size.area() * channels) {}

    std::size_t stride() const { return size.width * channels; }

    ImageSize size;
    Bytes pixels;  // R, G, B; rows from the top, without padding
};

// The size at which a picture fits into a box: the same shape, never enlarged, both sides even and at
// least 2.
ImageSize fit_into(double width, double height, ImageSize box);

enum class ResizeFilter { triangle, catmull_rom };

// Resamples with a filter whose support widens with the reduction, so that nothing aliases. No size is empty.
RgbImage resize(const RgbImage& image, ImageSize size, ResizeFilter filter);

// Turned clockwise by 90 degrees, so many times.
RgbImage turn(RgbImage image, int quarter_turns);

// In the middle of a black picture, which is at least as large.
RgbImage letterbox(RgbImage image, ImageSize size);

// False for a picture that is nearly black or of one flat colour.
bool picture_has_detail(const RgbImage& image);

}  // namespace qv::media
