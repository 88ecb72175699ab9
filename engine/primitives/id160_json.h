// In JSON files an id is a string of 40 hexadecimal digits.
#pragma once

#include "base/json_record.h"
#include "engine/primitives/id160.h"

template <>
struct qv::JsonForm<qv::Id160> {
    static bool read(JsonReader& reader, const Json& from, Id160& to) {
        constexpr std::string_view expected = "40 hexadecimal digits";
        if (!from.is_text()) return reader.wrong_type(from, expected);
        const auto id = Id160::from_hex(from.text());
        if (!id) return reader.wrong_value(from, expected);
        to = *id;
        return true;
    }
    static Json write(const Id160& id) { return id.hex(); }
};
