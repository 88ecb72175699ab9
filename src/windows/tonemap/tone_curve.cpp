#include "src/windows/tonemap/tone_curve.h"

#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "src/windows/tonemap/gamut_clip.h"

namespace qv::windows {

namespace {

// The darkest that is told apart from black, and the least that a film is taken to reach.
const float dark = nits_to_pq(1e-6F);
const float dim = nits_to_pq(100);

struct Range {
    float black;
    float peak;
    float at(float share) const { return black * (1 - share) + peak * share; }
};

// The code of a luminance, or 0 for one that is not known.
float code_of(float nits) { return nits > 0 ? std::clamp(nits_to_pq(nits), dark, 1.0F) : 0; }

Range source_range(const CellToneMapRequest& request) {
    Range range{code_of(request.source_min_luma),
                code_of(request.source_max_luma > 0 ? request.source_max_luma : request.max_cll)};
    if (range.peak > 0 && range.peak <= range.black) range = {0, 0};  // it contradicts itself
    return {range.black > 0 ? range.black : dark, range.peak > 0 ? range.peak : 1};
}

Range target_range(const CellToneMapRequest& request) {
    return {request.target_min > 0 ? code_of(request.target_min) : dark,
            request.target_max > 0 ? code_of(request.target_max) : 1};
}

void set_ranges(ToneMapParams& params, const CellToneMapRequest& request) {
    Range source = source_range(request);
    Range target = target_range(request);
    source.peak = std::max(source.peak, std::min(target.peak, dim));
    if (std::abs(source.peak - target.peak) < 1e-6F) target.peak = source.peak;
    if (std::abs(source.black - target.black) < 1e-6F) target.black = source.black;

    params.in_max = std::max(source.peak, target.peak);
    for (const float scene : request.scene_max) {
        if (scene > 0) params.in_max = std::max(params.in_max, nits_to_pq(scene));
    }
    params.in_min = source.black > dark ? source.black : 0;
    params.out_min = target.black > dark ? target.black : 0;
    params.out_max = target.peak;
}

bool differ(float code, float other, float nits) {
    return std::abs(pq_to_nits(code) - pq_to_nits(other)) >= nits;
}

// 0 at one edge, 1 at the other, without a bend between them.
float smoothstep(float from, float to, float value) {
    if (from == to) return value < from ? 0 : 1;
    const float share = std::clamp((value - from) / (to - from), 0.0F, 1.0F);
    return share * share * (3 - 2 * share);
}

// Two hyperbolas that meet in a knee: the dark part keeps its contrast, the bright one makes room for the
// peak.
std::vector<float> spline(const Range& in, const Range& out, const CellToneMapRequest& request) {
    const float lowest = std::clamp(request.knee_minimum, 1e-6F, 0.499999F);
    const float highest = std::clamp(request.knee_maximum, 0.500001F, 0.999999F);
    const float usual = std::clamp(request.knee_default, lowest, highest);

    const float knee_in = in.at(usual);
    const float place = (knee_in - in.black) / (in.peak - in.black);
    const float centred = smoothstep(highest, usual, place) * smoothstep(lowest, usual, place);
    const float adaptation = std::lerp(std::clamp(request.knee_adaptation, 0.0F, 1.0F), 1.0F, 1 - centred);
    const float adapted = std::lerp(1.0F, adaptation, smoothstep(out.black, out.at(lowest), knee_in));
    const float knee_out =
        clamp_number(std::lerp(knee_in, out.at(place), adapted), out.at(lowest), out.at(highest));

    const float offset = std::clamp(request.slope_offset, 0.0F, 1.0F);
    const float ratio = std::clamp(std::clamp(request.slope_tuning, 0.0F, 10.0F) * (in.peak / out.peak - 1),
                                   offset, 1 + offset);
    const float slope = std::pow((knee_out - out.black) / (knee_in - in.black),
                                 (1 - std::clamp(request.spline_contrast, 0.0F, 1.5F)) * ratio);
    const auto bend = [&](float from, float to) {
        const float run = from - knee_in, rise = to - knee_out;
        return (slope * run - rise) / (rise * run);
    };
    const float dark_bend = bend(in.black, out.black), bright_bend = bend(in.peak, out.peak);

    std::vector<float> samples(256);
    for (std::size_t i = 0; i < samples.size(); ++i) {
        const float run = in.at(static_cast<float>(i) / static_cast<float>(samples.size() - 1)) - knee_in;
        const float rise = slope * run / (1 + (run > 0 ? bright_bend : dark_bend) * run);
        samples[i] = clamp_number(knee_out + rise, out.black, out.peak);
    }
    return samples;
}

void set_curve(ToneMapParams& params, const CellToneMapRequest& request) {
    const Range in{params.in_min, params.in_max}, out{params.out_min, params.out_max};
    if (request.tone_mapping != "clip") params.curve = spline(in, out, request);
    params.film = std::clamp(request.film_strength, 0.0F, 2.0F);

    const float share = clamp_number(request.knee_default, request.knee_minimum, request.knee_maximum);
    const float knee = in.at(share);
    params.knee_linear = pq_decode(knee);
    params.knee_ratio =
        std::max(pq_decode(apply_tone_curve(params, knee)) - pq_decode(params.out_min), 1e-9F) /
        std::max(params.knee_linear, 1e-9F);
}

void set_colours(ToneMapParams& params, const CellToneMapRequest& request) {
    Primaries working = bt2020;
    if (request.primaries && is_graded_inside_bt2020(*request.primaries)) {
        working = *request.primaries;
        params.bt2020_to_mastering = inverse(rgb_to_xyz_matrix(working)) * rgb_to_xyz_matrix(bt2020);
    }
    params.lms_from_rgb = rgb_to_lms_matrix(working);
    params.rgb_from_lms = inverse(params.lms_from_rgb);
    params.bt2020_from_lms = inverse(rgb_to_lms_matrix(bt2020));
    if (request.gamut_mapping_mode == "clip") return;
    if (const auto clipped = clipped_to_bt2020(working)) {
        params.gamut.emplace(build_gamut_cusps(working, params.out_max),
                             build_gamut_cusps(*clipped, params.out_max));
    }
}

}  // namespace

ToneMapParams build_tonemap_curve(const CellToneMapRequest& request) {
    ToneMapParams params;
    set_ranges(params, request);
    set_curve(params, request);
    set_colours(params, request);
    params.tone_map =
        differ(params.in_min, params.out_min, 1e-4F) || differ(params.in_max, params.out_max, 0.01F);
    params.identity = !params.tone_map && !params.gamut;
    return params;
}

float apply_tone_curve(const ToneMapParams& params, float code) {
    if (params.curve.empty()) return clamp_number(code, params.in_min, params.in_max);
    const std::size_t last = params.curve.size() - 1;
    const float share = std::clamp((code - params.in_min) / (params.in_max - params.in_min), 0.0F, 1.0F);
    const float place = share * static_cast<float>(last);
    const std::size_t index = std::min(static_cast<std::size_t>(place), last - 1);
    return std::lerp(params.curve[index], params.curve[index + 1], place - static_cast<float>(index));
}

}  // namespace qv::windows
