#include "src/media/color/rgb_image.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>
#include <vector>

#include "base/assert.h"
#include "base/numbers.h"

namespace qv::media {
namespace {

std::uint32_t even_side(double exact, std::uint32_t max) {
    return std::max(std::min(round_to_integer<std::uint32_t>(exact), max), 2U) & ~1U;
}

float filter_radius(ResizeFilter filter) { return filter == ResizeFilter::triangle ? 1 : 2; }

float filter_weight(ResizeFilter filter, float distance) {
    const float x = std::abs(distance);
    if (x >= filter_radius(filter)) return 0;
    if (filter == ResizeFilter::triangle) return 1 - x;
    return x < 1 ? (1.5F * x - 2.5F) * x * x + 1 : ((-0.5F * x + 2.5F) * x - 4) * x + 2;
}

// The run of input samples that makes one output sample.
struct Taps {
    std::size_t first = 0;
    std::vector<float> weights;  // their sum is 1
};

std::vector<Taps> filter_taps(std::uint32_t from, std::uint32_t to, ResizeFilter filter) {
    const float ratio = static_cast<float>(from) / static_cast<float>(to);
    const float stretch = std::max(ratio, 1.0F);
    const float support = filter_radius(filter) * stretch;
    std::vector<Taps> all(to);
    for (std::size_t index = 0; index < to; ++index) {
        const float centre = (static_cast<float>(index) + 0.5F) * ratio;
        Taps& taps = all[index];
        taps.first = to_integer<std::size_t>(centre - support);
        const auto end = std::min<std::size_t>(to_integer<std::size_t>(std::ceil(centre + support)), from);
        float sum = 0;
        for (std::size_t input = taps.first; input < end; ++input) {
            const float distance = (static_cast<float>(input) + 0.5F - centre) / stretch;
            sum += taps.weights.emplace_back(filter_weight(filter, distance));
        }
        for (float& weight : taps.weights) weight /= sum;
    }
    return all;
}

void blend_rows(const RgbImage& image, const Taps& rows, std::vector<float>& blended) {
    blended.assign(image.stride(), 0);
    const std::uint8_t* row = image.pixels.data() + rows.first * image.stride();
    for (const float weight : rows.weights) {
        for (float& sum : blended) sum += weight * static_cast<float>(*row++);
    }
}

}  // namespace

ImageSize fit_into(double width, double height, ImageSize box) {
    width = std::fmax(width, 1);
    height = std::fmax(height, 1);
    const double scale = std::min({box.width / width, box.height / height, 1.0});
    const std::uint32_t fitted_width = even_side(scale * width, box.width);
    return {fitted_width, even_side(fitted_width * height / width, box.height)};
}

RgbImage resize(const RgbImage& image, ImageSize size, ResizeFilter filter) {
    QV_ASSERT(image.size.area() > 0 && size.area() > 0);
    const auto columns = filter_taps(image.size.width, size.width, filter);
    RgbImage resized(size);
    std::uint8_t* output = resized.pixels.data();
    std::vector<float> row;
    for (const Taps& rows : filter_taps(image.size.height, size.height, filter)) {
        blend_rows(image, rows, row);
        for (const Taps& taps : columns) {
            std::array<float, RgbImage::channels> pixel{};
            const float* input = row.data() + taps.first * RgbImage::channels;
            for (const float weight : taps.weights) {
                for (float& channel : pixel) channel += weight * *input++;
            }
            for (const float channel : pixel) *output++ = to_integer<std::uint8_t>(channel + 0.5F);
        }
    }
    return resized;
}

RgbImage turn(RgbImage image, int quarter_turns) {
    for (; quarter_turns > 0; --quarter_turns) {
        RgbImage turned({image.size.height, image.size.width});
        std::uint8_t* output = turned.pixels.data();
        for (std::size_t x = 0; x < image.size.width; ++x) {
            for (std::size_t y = image.size.height; y-- > 0;) {
                const std::uint8_t* pixel = &image.pixels[y * image.stride() + x * RgbImage::channels];
                output = std::copy_n(pixel, RgbImage::channels, output);
            }
        }
        image = std::move(turned);
    }
    return image;
}

RgbImage letterbox(RgbImage image, ImageSize size) {
    if (image.size == size) return image;
    RgbImage boxed(size);
    const std::size_t left = (size.width - image.size.width) / 2;
    const std::size_t top = (size.height - image.size.height) / 2;
    for (std::size_t y = 0; y < image.size.height; ++y) {
        std::copy_n(&image.pixels[y * image.stride()], image.stride(),
                    &boxed.pixels[(top + y) * boxed.stride() + left * RgbImage::channels]);
    }
    return boxed;
}

bool picture_has_detail(const RgbImage& image) {
    constexpr double min_level = 2;  // of 255, for the mean luma and for its mean absolute deviation
    const std::size_t count = image.size.area();
    if (count == 0) return false;
    const auto luma = [&](std::size_t index) {
        const std::uint8_t* pixel = &image.pixels[index * RgbImage::channels];
        return 0.299 * pixel[0] + 0.587 * pixel[1] + 0.114 * pixel[2];
    };
    double sum = 0;
    for (std::size_t i = 0; i < count; ++i) sum += luma(i);
    const double mean = sum / static_cast<double>(count);
    double deviation = 0;
    for (std::size_t i = 0; i < count; ++i) deviation += std::abs(luma(i) - mean);
    return mean >= min_level && deviation / static_cast<double>(count) >= min_level;
}

}  // namespace qv::media
