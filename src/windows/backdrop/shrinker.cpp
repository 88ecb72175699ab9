#include "src/windows/backdrop/shrinker.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <utility>
#include <vector>

#include "host/picture_surface.h"

namespace qv::windows {

namespace {

using platform::Picture;
using platform::PixelFormat;
using platform::Rect;
using platform::Size;

constexpr int block = host::PictureSurface::shrink;
constexpr std::size_t channels = 4;
static_assert(block * block * 255 <= 0xffff, "the sum of a block fits 16 bits");

// Each sample lies between four pixels, so the texture unit takes their mean. HDR10 is decoded from the PQ
// curve (SMPTE ST 2084), turned from BT.2020 to BT.709, and given a shoulder on its largest channel so that
// hues hold.
constexpr std::string_view shrink_shader = R"(
uniform sampler2D input0;
uniform float block;
uniform float sdr_nits;  // 0 for a picture that is sRGB already
out vec4 result;

vec3 to_srgb(vec3 pq) {
    vec3 power = pow(clamp(pq, 0.0, 1.0), vec3(1.0 / 78.84375));
    vec3 light = pow(max(power - 0.8359375, 0.0) / (18.8515625 - 18.6875 * power), vec3(1.0 / 0.1593017578125));
    light = max(light * (10000.0 / sdr_nits) *
                mat3(1.6605, -0.5876, -0.0728, -0.1246, 1.1329, -0.0083, -0.0182, -0.1006, 1.1187), 0.0);
    float peak = max(light.r, max(light.g, light.b));
    if (peak > 0.8) light *= (0.8 + 0.2 * (1.0 - exp(-(peak - 0.8) / 0.2))) / peak;
    return mix(12.92 * light, 1.055 * pow(light, vec3(1.0 / 2.4)) - 0.055, step(0.0031308, light));
}

void main() {
    vec2 corner = floor(gl_FragCoord.xy) * block;
    vec3 sum = vec3(0.0);
    for (float y = 1.0; y < block; y += 2.0)
        for (float x = 1.0; x < block; x += 2.0)
            sum += textureLod(input0, (corner + vec2(x, y)) / vec2(textureSize(input0, 0)), 0.0).rgb;
    vec3 mean = sum * 4.0 / (block * block);
    result = vec4(sdr_nits > 0.0 ? to_srgb(mean) : mean, 1.0);
}
)";

// In runs of a fixed length, which the compiler turns into vector instructions.
void add_row(std::span<std::uint16_t> sums, const std::byte* row) {
    constexpr std::size_t run = 16;
    std::size_t at = 0;
    for (; at + run <= sums.size(); at += run) {
        std::array<std::uint8_t, run> bytes{};
        std::memcpy(bytes.data(), row + at, run);
        for (std::size_t i = 0; i < run; ++i) sums[at + i] += bytes[i];
    }
    for (; at < sums.size(); ++at) sums[at] += std::to_integer<std::uint8_t>(row[at]);
}

// `sums` holds each channel of each column, added up over `rows` rows.
void append_means(std::vector<std::byte>& pixels, std::span<const std::uint16_t> sums, int rows) {
    for (std::size_t first = 0; first < sums.size(); first += block * channels) {
        const std::size_t columns = std::min<std::size_t>(block, (sums.size() - first) / channels);
        std::array<std::uint16_t, channels> total{};
        for (std::size_t x = 0; x < columns; ++x)
            for (std::size_t i = 0; i < channels; ++i) total[i] += sums[first + x * channels + i];
        const auto count = static_cast<unsigned>(columns) * static_cast<unsigned>(rows);
        for (const std::uint16_t sum : total) pixels.push_back(static_cast<std::byte>(sum / count));
    }
}

Picture shrink_in_memory(const platform::Canvas& canvas, Rect area) {
    Picture copy{shrunk_size(area.size()), PixelFormat::bgra8, {}};
    std::vector<std::uint16_t> sums(static_cast<std::size_t>(area.width) * channels);
    const std::byte* const left = canvas.pixels.data() + static_cast<std::size_t>(area.x) * channels;
    for (int top = area.y; top < area.bottom(); top += block) {
        const int rows = std::min(block, area.bottom() - top);
        std::ranges::fill(sums, 0);
        for (int y = top; y < top + rows; ++y)
            add_row(sums, left + static_cast<std::size_t>(y) * canvas.stride);
        append_means(copy.pixels, sums, rows);
    }
    return copy;
}

}  // namespace

Size shrunk_size(Size area) { return {(area.width + block - 1) / block, (area.height + block - 1) / block}; }

Result<Picture> Shrinker::shrink(const platform::Canvas& canvas, Rect area,
                                 std::optional<float> hdr_white_nits) {
    return device_ ? shrink_on_device(canvas, area, hdr_white_nits) : shrink_in_memory(canvas, area);
}

Result<Picture> Shrinker::shrink_on_device(const platform::Canvas& canvas, Rect area,
                                           std::optional<float> hdr_white_nits) {
    if (!shader_) {
        QV_TRY(shader_, device_->compile(shrink_shader));
    }
    if (!strip_ || strip_->size() != area.size()) {
        release();
        QV_TRY(shrunk_, device_->create_texture(shrunk_size(area.size()), PixelFormat::bgra8));
        QV_TRY(strip_, device_->create_texture(area.size(), PixelFormat::rgb10a2));
    }
    QV_TRY(device_->copy(canvas, area, *strip_, {}));
    const float white = hdr_white_nits ? std::max(*hdr_white_nits, 1.0F) : 0;
    QV_TRY(device_->draw(*shader_, *shrunk_, {strip_.get()},
                         {{"block", {float{block}}}, {"sdr_nits", {white}}}));
    return device_->read(*shrunk_, PixelFormat::bgra8);
}

bool Shrinker::release() {
    shrunk_.reset();
    return std::exchange(strip_, nullptr) != nullptr;
}

}  // namespace qv::windows
