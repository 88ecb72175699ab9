// The rules for single values of a manifest or a catalogue entry. All are pure.
#pragma once

#include <cstddef>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"

namespace qv::plugins {

// 3 to 64 lower-case letters and digits, with single dots and hyphens between them. An id names folders, so
// nothing that fails this may become part of a path.
bool is_valid_plugin_id(std::string_view id);
// The same, failing with "not a plugin id: …".
Result<> check_plugin_id(std::string_view id);

// Whether the part before the first "." names a device on some systems: "con", "lpt1.txt".
bool is_reserved_device_name(std::string_view name);

// U+0000 to U+001F and U+007F to U+009F.
bool has_control_character(std::string_view text);

// Whether every byte is a lower-case letter, a digit or one of `others`.
bool is_lower_case_name(std::string_view text, std::string_view others);
// The same with letters of either case.
bool is_ascii_name(std::string_view text, std::string_view others);

enum class Presence { optional, required };
// The error begins with the label: "the name is empty".
Result<> check_text_field(std::string_view text, std::string_view label, std::size_t max_characters,
                          Presence presence);

inline constexpr std::size_t max_text_key_bytes = 100;
bool is_valid_text_key(std::string_view key);

// SVG path data.
bool is_valid_glyph_path(std::string_view glyph);

// "#rrggbb" in either case.
bool is_valid_accent(std::string_view accent);

inline constexpr std::size_t max_icon_bytes = 32 * 1024;
inline constexpr std::string_view png_signature = "\x89PNG\r\n\x1a\n";
// A whole, square, still PNG of 64 to 512 pixels a side. Only the chunks' headers are read.
bool check_icon_png(ByteView png);

}  // namespace qv::plugins
