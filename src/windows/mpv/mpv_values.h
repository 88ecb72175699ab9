// Between the interface's values and mpv's.
#pragma once

#include <mpv/client.h>

#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"

namespace qv::windows {

// The text that mpv takes for an option, a property or a command's argument: true is "yes", a list or an
// object is its compact JSON. Nothing for null and for a number that is not finite.
std::optional<std::string> mpv_value_text(const Json& value);

// A text of mpv's for the interface. Whole paths that are not UTF-8 become "file:" addresses, which mpv and
// the player's commands take, also within JSON such as that of "playlist". What else is not becomes U+FFFD.
std::string text_for_interface(std::string_view text);

// What lies behind a pointer that mpv returned with its format. Null for an absent value, for a number that
// is not finite and for formats that the player never asks for.
Json mpv_value_to_json(mpv_format format, const void* value);

// "flag", "int64" and "double" ask for a value of that kind; every other text asks for the value as text.
mpv_format mpv_format_of(std::string_view name);

// Whether an option changes how the picture looks, so that whatever else shows the film must follow it.
// `hwdec` is not among them: it changes how the picture comes about.
bool is_render_affecting_property(std::string_view name);

}  // namespace qv::windows
