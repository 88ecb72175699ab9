#include "src/windows/tonemap/tone_map_request.h"

#include <fmt/core.h>

#include "base/numbers.h"
#include "base/text.h"

namespace qv::windows {

namespace {

constexpr float mpvs_sdr_white = 203;  // nits

// Reads numbers as the single-precision values with which colours are worked out.
class Reader {
public:
    explicit Reader(const Mpv& mpv) : mpv_(mpv) {}

    float number(const char* property, double otherwise = 0) const {
        return static_cast<float>(mpv_.number(property, otherwise));
    }
    // An option that may also say "auto".
    std::optional<float> chosen_number(const char* option) const {
        const auto value = parse_decimal(mpv_.text(option).value_or(""));
        return value > 0 ? std::optional(static_cast<float>(*value)) : std::nullopt;
    }
    std::optional<Primaries> primaries() const {
        if (!(number("video-params/prim-red-x") > 0)) return std::nullopt;
        return Primaries{.red = {number("video-params/prim-red-x"), number("video-params/prim-red-y")},
                         .green = {number("video-params/prim-green-x"), number("video-params/prim-green-y")},
                         .blue = {number("video-params/prim-blue-x"), number("video-params/prim-blue-y")},
                         .white = {number("video-params/prim-white-x"), number("video-params/prim-white-y")}};
    }
    float source_max() const {
        const float nits = number("video-params/max-luma");
        // Older versions of mpv tell it in multiples of that white.
        return nits > 0 ? nits : number("video-params/sig-peak") * mpvs_sdr_white;
    }
    float target_max(const LayerTarget& target) const {
        const float measured = number("video-target-params/max-luma");
        if (measured > 0) return measured;
        return chosen_number("target-peak").value_or(static_cast<float>(target.peak));
    }
    float target_min(float target_max) const {
        const float measured = number("video-target-params/min-luma");
        if (measured > 0) return measured;
        const auto contrast = chosen_number("target-contrast");
        return contrast ? target_max / *contrast : 0;
    }
    bool dynamic_metadata() const {
        if (number("video-params/scene-avg") > 0 || number("video-params/max-pq-y") > 0) return true;
        return mpv_.text("hdr-compute-peak").value_or("no") != "no";
    }
    bool draws_pq_as_pq() const {
        return mpv_.text("video-params/gamma") == "pq" &&
               mpv_.text("video-target-params/gamma").value_or("pq") == "pq" &&
               mpv_.text("target-trc") == "pq";
    }

private:
    const Mpv& mpv_;
};

}  // namespace

std::optional<CellToneMapRequest> read_tone_mapping(const Mpv& mpv, const LayerTarget& target) {
    const Reader read(mpv);
    if (target.kind != LayerKind::hdr10 || !read.draws_pq_as_pq()) return std::nullopt;
    const float target_max = read.target_max(target);
    return CellToneMapRequest{
        .tone_mapping = mpv.text("tone-mapping").value_or("auto"),
        .gamut_mapping_mode = mpv.text("gamut-mapping-mode").value_or("auto"),
        .primaries = read.primaries(),
        .source_max_luma = read.source_max(),
        .source_min_luma = read.number("video-params/min-luma"),
        .max_cll = read.number("video-params/max-cll"),
        .scene_max = {read.number("video-params/scene-max-r"), read.number("video-params/scene-max-g"),
                      read.number("video-params/scene-max-b")},
        .target_max = target_max,
        .target_min = read.target_min(target_max),
        .film_strength = read.number("hdr-film-strength", 0.3),
        .contrast_recovery = read.number("hdr-contrast-recovery"),
        .knee_adaptation = read.number("tone-mapping-knee-adaptation", 0.4),
        .knee_minimum = read.number("tone-mapping-knee-minimum", 0.1),
        .knee_maximum = read.number("tone-mapping-knee-maximum", 0.8),
        .knee_default = read.number("tone-mapping-knee-default", 0.4),
        .slope_tuning = read.number("tone-mapping-slope-tuning", 1.5),
        .slope_offset = read.number("tone-mapping-slope-offset", 0.2),
        .spline_contrast = read.number("tone-mapping-spline-contrast", 0.5),
        .dynamic_metadata = read.dynamic_metadata(),
        .inverse_tone_mapping = mpv.flag("inverse-tone-mapping"),
        .target_gamut_set = !is_one_of(mpv.text("target-gamut").value_or(""), "", "auto"),
    };
}

std::optional<std::string> tone_map_mismatch(const CellToneMapRequest& request) {
    if (!is_one_of(request.tone_mapping, "spline", "auto", "clip")) {
        return "tone-mapping=" + request.tone_mapping;
    }
    if (request.contrast_recovery > 0) {
        return "hdr-contrast-recovery=" + shortest_decimal(request.contrast_recovery);
    }
    if (request.inverse_tone_mapping) return "inverse-tone-mapping";
    if (!is_one_of(request.gamut_mapping_mode, "auto", "clip", "perceptual")) {
        return "gamut-mapping-mode=" + request.gamut_mapping_mode;
    }
    if (request.target_gamut_set) return "target-gamut";
    if (request.dynamic_metadata) return "dynamic HDR metadata";
    return std::nullopt;
}

}  // namespace qv::windows
