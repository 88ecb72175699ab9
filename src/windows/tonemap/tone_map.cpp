#include "src/windows/tonemap/tone_map.h"

#include <algorithm>
#include <cmath>

namespace qv::windows {

namespace {

Colour clamped(const Colour& colour, float min, float max) {
    return {std::clamp(colour[0], min, max), std::clamp(colour[1], min, max),
            std::clamp(colour[2], min, max)};
}

float light_on_curve(const ToneMapParams& params, float light) {
    return pq_decode(apply_tone_curve(params, pq_encode(light)));
}

// Follows the curve with the brightest part of the colour, which keeps the hue, and as far as `film` says
// with each part by itself, which lets bright colours fade to white as on film.
Colour tone_mapped(const ToneMapParams& params, const Colour& lms) {
    const float strongest = std::ranges::max(lms);
    const float brightest = std::clamp(strongest, 0.0F, 1.0F);
    const float floor = pq_decode(params.out_min);
    const float ratio =
        std::max(light_on_curve(params, brightest) - floor, 0.0F) / std::max(brightest, 1e-9F);
    const float beyond_knee =
        brightest > params.knee_linear ? std::clamp(1 - ratio / params.knee_ratio, 0.0F, 1.0F) : 0;

    Colour mapped;
    for (std::size_t i = 0; i < lms.size(); ++i) {
        const float presence = std::clamp(lms[i] / std::max(strongest, 1e-9F), 0.0F, 1.0F);
        const float own = params.film * std::lerp(presence, 1.0F, beyond_knee * beyond_knee);
        mapped[i] = (1 - own) * lms[i] * ratio + own * (light_on_curve(params, lms[i]) - floor) + floor;
    }
    return mapped;
}

// --- Colours that BT.2020 does not have ---

Colour ipt_from_light(const Colour& lms) { return ipt_from_codes(pq_encode(lms)); }
Colour light_from_ipt(const Colour& ipt) { return pq_decode(codes_from_ipt(ipt)); }

// Bends what is brighter than the target allows below its limit, from 0.7 of it on: a Möbius curve that
// brings `peak` to 1. Greys stay, pure colours follow it whole.
Colour softly_clipped(const Colour& rgb, float peak, const GamutCusps& target) {
    if (peak <= 1) return clamped(rgb, target.min, target.max);
    constexpr float knee = 0.7F;
    const float purity = 1 - std::max(std::ranges::min(rgb), 0.0F) / std::max(std::ranges::max(rgb), 1e-6F);
    const float a = -0.49F * (peak - 1) / (peak - 0.91F);
    const float b = (0.49F - 0.4F * peak) / std::max(peak - 1, 1e-6F);
    const float scale = (b * b + 2 * knee * b + knee * knee) / (b - a);
    Colour clipped;
    for (std::size_t i = 0; i < rgb.size(); ++i) {
        const float share = std::min(peak, rgb[i] / target.max);
        const float bent = share > knee ? scale * (share + a) / (share + b) * target.max : rgb[i];
        clipped[i] = std::clamp(std::lerp(rgb[i], bent, purity), target.min, target.max);
    }
    return clipped;
}

Colour gamut_mapped(const ToneMapParams::Gamut& gamut, const Colour& ipt) {
    const auto& [source, target] = gamut;
    const float hue = std::atan2(ipt[2], ipt[1]);
    const float chroma = std::min(std::hypot(ipt[1], ipt[2]), 0.5F);
    const float cosine = std::cos(hue), sine = std::sin(hue);
    const Colour colour{std::clamp(ipt[0], 0.0F, target.top), chroma * cosine, chroma * sine};

    // Weak colours stay as they are; the strongest ones take as much of the target's primaries as they had of
    // the film's own.
    const GamutCusps::Cusp cusp = source.at(hue);
    const float strength =
        std::clamp((chroma / std::max(cusp.chroma, target.at(hue).chroma) - 0.3F) / 0.7F, 0.0F, 1.0F);
    const float share = 0.8F * strength * strength * (3 - 2 * strength);
    const Colour moved = ipt_from_light(target.lms_from_rgb * (source.rgb_from_lms * light_from_ipt(colour)));
    Colour blend;
    for (std::size_t i = 0; i < blend.size(); ++i) blend[i] = std::lerp(colour[i], moved[i], share);

    const Colour rgb = target.rgb_from_lms * light_from_ipt(blend);
    const Colour purest =
        target.rgb_from_lms * light_from_ipt({cusp.intensity, cusp.chroma * cosine, cusp.chroma * sine});
    const float peak = std::max(std::ranges::max(purest), std::ranges::max(rgb)) / target.max;
    const Colour kept = ipt_from_light(target.lms_from_rgb * softly_clipped(rgb, peak, target));
    return {kept[0], std::clamp(kept[1], -0.5F, 0.5F), std::clamp(kept[2], -0.5F, 0.5F)};
}

}  // namespace

Colour eval_tonemap(const ToneMapParams& params, const Colour& codes) {
    if (params.identity) return codes;
    Colour rgb = pq_decode(codes);
    if (params.bt2020_to_mastering) rgb = *params.bt2020_to_mastering * rgb;
    Colour lms = params.lms_from_rgb * rgb;
    if (params.tone_map) lms = tone_mapped(params, lms);
    Colour ipt = ipt_from_light(lms);
    if (params.gamut) ipt = gamut_mapped(*params.gamut, ipt);
    return pq_encode(params.bt2020_from_lms * light_from_ipt(ipt));
}

}  // namespace qv::windows
