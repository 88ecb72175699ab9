#include "base/json_members.h"

namespace qv {

const Json& member(const Json& object, std::string_view key) {
    static const Json& null = *new Json;
    const Json* value = object.find(key);
    return value != nullptr ? *value : null;
}

std::string_view member_text(const Json& object, std::string_view key) {
    const Json& value = member(object, key);
    return value.is_text() ? std::string_view(value.text()) : std::string_view();
}

std::optional<std::string> text_member(const Json& object, std::string_view key) {
    const Json& value = member(object, key);
    return value.is_text() ? std::optional(value.text()) : std::nullopt;
}

std::optional<std::int64_t> integer_member(const Json& object, std::string_view key) {
    return member(object, key).as_i64();
}

std::optional<bool> bool_member(const Json& object, std::string_view key) {
    const Json& value = member(object, key);
    return value.is_bool() ? std::optional(value.boolean()) : std::nullopt;
}

std::span<const Json> array_member(const Json& object, std::string_view key) {
    const Json& value = member(object, key);
    if (!value.is_array()) return {};
    return value.array();
}

}  // namespace qv
