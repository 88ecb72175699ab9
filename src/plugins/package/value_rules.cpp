#include "src/plugins/package/value_rules.h"

#include <fmt/core.h>

#include <algorithm>
#include <optional>

#include "base/digest.h"
#include "base/text.h"

namespace qv::plugins {
namespace {

constexpr std::size_t min_id_bytes = 3;
constexpr std::size_t max_id_bytes = 64;
constexpr std::size_t max_glyph_bytes = 2048;
constexpr std::uint32_t min_icon_side = 64;
constexpr std::uint32_t max_icon_side = 512;

std::uint32_t png_number(std::string_view bytes) {
    std::uint32_t number = 0;
    for (const std::uint8_t byte : ByteView(bytes.substr(0, 4))) number = number << 8 | byte;
    return number;
}

struct PngChunk {
    std::string_view type;
    std::string_view data;
};

std::optional<PngChunk> take_chunk(std::string_view& rest) {
    constexpr std::size_t frame = 12;  // length, type and CRC
    if (rest.size() < frame || png_number(rest) > rest.size() - frame) return std::nullopt;
    const PngChunk chunk{rest.substr(4, 4), rest.substr(8, png_number(rest))};
    rest.remove_prefix(frame + chunk.data.size());
    return chunk;
}

}  // namespace

bool is_valid_plugin_id(std::string_view id) {
    if (id.size() < min_id_bytes || id.size() > max_id_bytes || !is_lower_case_name(id, ".-")) return false;
    const auto is_separator = [](char c) { return c == '.' || c == '-'; };
    const auto both_separate = [&](char a, char b) { return is_separator(a) && is_separator(b); };
    return !is_separator(id.front()) && !is_separator(id.back()) &&
           std::ranges::adjacent_find(id, both_separate) == id.end() && !is_reserved_device_name(id) &&
           id != "state.json" && !id.starts_with("state.json.");
}

Result<> check_plugin_id(std::string_view id) {
    if (!is_valid_plugin_id(id)) return fail(fmt::format("not a plugin id: {}", id));
    return {};
}

bool is_reserved_device_name(std::string_view name) {
    const std::string_view stem = name.substr(0, name.find('.'));
    return is_one_of(stem, "con", "prn", "aux", "nul") ||
           (stem.size() == 4 && is_one_of(stem.substr(0, 3), "com", "lpt") && is_ascii_digit(stem[3]));
}

bool has_control_character(std::string_view text) {
    while (!text.empty()) {
        const char32_t c = take_character(text);
        if (c < 0x20 || (c >= 0x7f && c <= 0x9f)) return true;
    }
    return false;
}

bool is_lower_case_name(std::string_view text, std::string_view others) {
    return is_ascii_name(text, others) &&
           std::ranges::none_of(text, [](char c) { return c >= 'A' && c <= 'Z'; });
}

bool is_ascii_name(std::string_view text, std::string_view others) {
    return std::ranges::all_of(
        text, [&](char c) { return is_ascii_letter(c) || is_ascii_digit(c) || others.contains(c); });
}

Result<> check_text_field(std::string_view text, std::string_view label, std::size_t max_characters,
                          Presence presence) {
    if (presence == Presence::required && trim(text).empty()) return fail(fmt::format("{} is empty", label));
    if (count_characters(text) > max_characters) {
        return fail(fmt::format("{} is longer than {} characters", label, max_characters));
    }
    if (has_control_character(text)) return fail(fmt::format("{} has a control character", label));
    return {};
}

bool is_valid_text_key(std::string_view key) {
    return !key.empty() && key.size() <= max_text_key_bytes && is_ascii_name(key, "._-");
}

bool is_valid_glyph_path(std::string_view glyph) {
    return glyph.size() <= max_glyph_bytes && starts_with_ignoring_ascii_case(trim_start(glyph), "m") &&
           glyph.find_first_not_of("0123456789 .,-+eEMmLlHhVvCcSsQqTtAaZz") == std::string_view::npos;
}

bool is_valid_accent(std::string_view accent) {
    return accent.starts_with('#') && parse_hex<3>(accent.substr(1));
}

bool check_icon_png(ByteView png) {
    std::string_view rest = png.text();
    if (rest.size() > max_icon_bytes || !rest.starts_with(png_signature)) return false;
    rest.remove_prefix(png_signature.size());

    const auto header = take_chunk(rest);
    if (!header || header->type != "IHDR" || header->data.size() != 13) return false;
    const std::uint32_t width = png_number(header->data);
    const std::uint32_t height = png_number(header->data.substr(4));
    if (width != height || width < min_icon_side || width > max_icon_side) return false;

    bool has_pixels = false;
    while (const auto chunk = take_chunk(rest)) {
        if (chunk->type == "acTL") return false;
        if (chunk->type == "IEND") return has_pixels && chunk->data.empty() && rest.empty();
        if (chunk->type == "IDAT" && !chunk->data.empty()) has_pixels = true;
    }
    return false;
}

}  // namespace qv::plugins
