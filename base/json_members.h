// Lenient reading of JSON from outside: a member that is missing or of another type, and any member of what
// is no object, is nothing. References and spans point into the argument.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "base/json.h"

namespace qv {

// Null when there is none.
const Json& member(const Json& object, std::string_view key);

// Empty when the member is no text.
std::string_view member_text(const Json& object, std::string_view key);

std::optional<std::string> text_member(const Json& object, std::string_view key);
std::optional<std::int64_t> integer_member(const Json& object, std::string_view key);  // 12.0 is none
std::optional<bool> bool_member(const Json& object, std::string_view key);
std::span<const Json> array_member(const Json& object, std::string_view key);

}  // namespace qv
