#include "src/windows/mpv/mpv_values.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

#include "base/text.h"
#include "src/media/media_source.h"

namespace qv::windows {

namespace {

// The reverse of decode_latin1.
std::string encode_latin1(std::string_view text) {
    std::string bytes;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const auto byte = static_cast<unsigned char>(text[i]);
        const bool begins_pair = byte >= 0xC0 && i + 1 < text.size();
        bytes += static_cast<char>(begins_pair ? byte << 6 | (text[++i] & 0x3F) : byte);
    }
    return bytes;
}

void restore_texts(Json& json) {
    if (json.is_text()) json = text_for_interface(encode_latin1(json.text()));
    if (json.is_array()) std::ranges::for_each(json.array(), restore_texts);
    if (json.is_object())
        for (JsonMember& member : json.object()) restore_texts(member.value);
}

}  // namespace

std::string text_for_interface(std::string_view text) {
    if (is_valid_utf8(text)) return std::string(text);
    if (text.starts_with('/')) return media::source_of_file(text);
    // mpv writes names into its JSON byte for byte, and only characters can be read from there.
    if (text.starts_with('['))
        if (auto json = parse_json(decode_latin1(text))) {
            restore_texts(*json);
            return write_json(*json);
        }
    return lossy_utf8(text);
}

std::optional<std::string> mpv_value_text(const Json& value) {
    const bool is_nothing = value.is_null() || (value.is_number() && !std::isfinite(*value.as_f64()));
    if (is_nothing) return std::nullopt;
    if (value.is_bool()) return value.boolean() ? "yes" : "no";
    if (value.is_text()) return value.text();
    return write_json(value);
}

Json mpv_value_to_json(mpv_format format, const void* value) {
    if (!value) return {};
    switch (format) {
        case MPV_FORMAT_STRING: {
            const char* text = *static_cast<const char* const*>(value);
            return text ? Json(text_for_interface(text)) : Json();
        }
        case MPV_FORMAT_FLAG: return *static_cast<const int*>(value) != 0;
        case MPV_FORMAT_INT64: return *static_cast<const std::int64_t*>(value);
        case MPV_FORMAT_DOUBLE: {
            const double number = *static_cast<const double*>(value);
            return std::isfinite(number) ? Json(number) : Json();
        }
        default: return {};
    }
}

mpv_format mpv_format_of(std::string_view name) {
    if (name == "flag") return MPV_FORMAT_FLAG;
    if (name == "int64") return MPV_FORMAT_INT64;
    if (name == "double") return MPV_FORMAT_DOUBLE;
    return MPV_FORMAT_STRING;
}

bool is_render_affecting_property(std::string_view name) {
    // Measuring and threads leave the picture as it is; the white level follows the display.
    static constexpr std::array<std::string_view, 3> others{"hdr-compute-peak", "hdr-reference-white",
                                                            "vd-lavc-threads"};
    static constexpr std::array<std::string_view, 9> single{
        "hue",
        "gamma",
        "contrast",
        "brightness",
        "saturation",
        "linear-upscaling",
        "linear-downscaling",
        "correct-downscaling",
        "video-output-levels",
    };
    static constexpr std::array<std::string_view, 13> families{
        "tone-mapping", "gamut-mapping", "inverse-tone-mapping",
        "hdr-",         "icc-",          "deband",
        "dither",       "scale",         "cscale",
        "dscale",       "hwdec-",        "sigmoid-",
        "vd-lavc-",
    };
    const auto is_name = [&](std::string_view other) { return name == other; };
    const auto begins_name = [&](std::string_view family) { return name.starts_with(family); };
    if (std::ranges::any_of(others, is_name)) return false;
    return std::ranges::any_of(single, is_name) || std::ranges::any_of(families, begins_name);
}

}  // namespace qv::windows
