#include "src/windows/tonemap/gamut_cusps.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "platform/parallel.h"

namespace qv::windows {

namespace {

using Cusp = GamutCusps::Cusp;

constexpr float pi = std::numbers::pi_v<float>;
constexpr float precision = 5e-5F;
constexpr float strongest = 0.5F;  // no display has more chroma
// The golden section's two shares.
constexpr float minor_share = 0.381966F;
constexpr float major_share = 0.618034F;

bool is_within(const Colour& colour, float min, float max) {
    return std::ranges::all_of(colour, [&](float part) { return part >= min && part <= max; });
}

// The colours of one hue that a display has.
class HueSlice {
public:
    HueSlice(const GamutCusps& gamut, float hue)
        : gamut_(gamut), cosine_(std::cos(hue)), sine_(std::sin(hue)) {}

    // The maximum chroma at an intensity. Less than `at_least` is not looked for.
    Cusp boundary(float intensity, float at_least = 0) const {
        if (intensity <= 0) return {0, 0};
        if (intensity >= gamut_.top) return {gamut_.top, 0};
        float low = at_least, high = strongest;
        float middle = (low + high) / 2;
        while (high - low > precision * intensity && low < middle && middle < high) {
            (has(intensity, middle) ? low : high) = middle;
            middle = (low + high) / 2;
        }
        return {intensity, middle};
    }

    // Chroma rises with the intensity up to the cusp and falls from there: a golden-section search.
    Cusp cusp() const {
        Cusp lower = boundary(minor_share * gamut_.top);
        Cusp upper = boundary(major_share * gamut_.top);
        float start = 0, width = gamut_.top;
        float chroma_at_start = 0, chroma_at_end = 0;
        while (width > precision) {
            width *= major_share;
            if (lower.chroma > upper.chroma) {
                chroma_at_end = upper.chroma;
                upper = lower;
                lower = boundary(start + minor_share * width, chroma_at_start - precision);
            } else {
                chroma_at_start = lower.chroma;
                start = lower.intensity;
                lower = upper;
                upper = boundary(start + major_share * width, chroma_at_end - precision);
            }
        }
        return lower.chroma > upper.chroma ? lower : upper;
    }

private:
    bool has(float intensity, float chroma) const {
        const Colour codes = codes_from_ipt({intensity, chroma * cosine_, chroma * sine_});
        return is_within(codes, 0, gamut_.top) &&
               is_within(gamut_.rgb_from_lms * pq_decode(codes), gamut_.min, gamut_.max);
    }

    const GamutCusps& gamut_;
    float cosine_;
    float sine_;
};

}  // namespace

Cusp GamutCusps::at(float hue) const {
    constexpr std::size_t last = std::tuple_size_v<decltype(cusps)> - 1;
    const float place = std::clamp((hue + pi) / (2 * pi), 0.0F, 1.0F) * last;
    const std::size_t index = std::min(static_cast<std::size_t>(place), last - 1);
    const float share = place - static_cast<float>(index);
    const Cusp &before = cusps[index], &after = cusps[index + 1];
    return {std::lerp(before.intensity, after.intensity, share),
            std::lerp(before.chroma, after.chroma, share)};
}

GamutCusps build_gamut_cusps(const Primaries& primaries, float top) {
    constexpr float tolerance = 1e-6F;
    GamutCusps gamut{.lms_from_rgb = rgb_to_lms_matrix(primaries),
                     .top = top,
                     .min = -tolerance,
                     .max = pq_decode(top) + tolerance};
    gamut.rgb_from_lms = inverse(gamut.lms_from_rgb);
    platform::in_parallel(gamut.cusps.size(), [&](std::uint32_t index) {
        const float share = static_cast<float>(index) / static_cast<float>(gamut.cusps.size() - 1);
        gamut.cusps[index] = HueSlice(gamut, std::lerp(-pi, pi, share)).cusp();
    });
    return gamut;
}

}  // namespace qv::windows
