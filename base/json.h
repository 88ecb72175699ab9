// JSON values, read and written exactly.
//
// A Json keeps what the text said: members in their order, repeated keys, and 64-bit integers that no
// double could hold (1 and 1.0 stay different). It can also carry raw bytes and numbers that are not
// finite; both travel between script and program, neither exists in JSON text.
//
//     QV_TRY(auto root, parse_json(text));
//     if (const Json* name = root.find("name"); name && name->is_text()) greet(name->text());
//     std::string answer = write_json(JsonObject{{"ok", false}, {"error", "not connected"}});
//
// To move whole records between C++ structs and JSON, see base/json_record.h.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"

namespace qv {

class Json;
struct JsonMember;

using JsonArray = std::vector<Json>;

// The members of an object, in order. Looking a key up finds its LAST occurrence, as a map would.
class JsonObject {
public:
    JsonObject();
    JsonObject(std::initializer_list<JsonMember> members);
    JsonObject(const JsonObject&);
    JsonObject(JsonObject&&) noexcept;
    JsonObject& operator=(const JsonObject&);
    JsonObject& operator=(JsonObject&&) noexcept;
    ~JsonObject();

    const Json* find(std::string_view key) const;
    Json* find(std::string_view key);

    // Replaces the value of a key where it stands, or appends a new member.
    void set(std::string_view key, Json value);
    // Appends without looking for the key: for readers that must notice repeats, and for speed.
    void append(std::string key, Json value);
    // Takes every occurrence of a key away. False when there was none.
    bool remove(std::string_view key);

    std::size_t size() const;
    bool empty() const;
    const JsonMember* begin() const;
    const JsonMember* end() const;
    JsonMember* begin();
    JsonMember* end();

    bool operator==(const JsonObject& other) const;

private:
    std::vector<JsonMember> members_;
};

class Json {
public:
    Json() = default;  // null
    Json(std::nullptr_t) {}
    template <std::same_as<bool> T>
    Json(T value) : value_(value) {}
    template <std::integral T>
    requires(!std::same_as<T, bool>) Json(T value) : value_(std::in_place_type<std::int64_t>, 0) {
        if constexpr (std::signed_integral<T>) {
            value_ = static_cast<std::int64_t>(value);
        } else if (value > static_cast<std::uint64_t>(INT64_MAX)) {
            value_ = static_cast<std::uint64_t>(value);
        } else {
            value_ = static_cast<std::int64_t>(value);
        }
    }
    Json(double value) : value_(value) {}
    Json(std::string value) : value_(std::move(value)) {}
    Json(std::string_view value) : value_(std::string(value)) {}
    Json(const char* value) : value_(std::string(value)) {}
    Json(Bytes value) : value_(std::move(value)) {}
    Json(JsonArray value) : value_(std::move(value)) {}
    Json(JsonObject value) : value_(std::move(value)) {}

    bool is_null() const { return std::holds_alternative<std::monostate>(value_); }
    bool is_bool() const { return std::holds_alternative<bool>(value_); }
    bool is_integer() const {  // written without fraction and exponent
        return std::holds_alternative<std::int64_t>(value_) || std::holds_alternative<std::uint64_t>(value_);
    }
    bool is_real() const { return std::holds_alternative<double>(value_); }
    bool is_number() const { return is_integer() || is_real(); }
    bool is_text() const { return std::holds_alternative<std::string>(value_); }
    bool is_bytes() const { return std::holds_alternative<Bytes>(value_); }
    bool is_array() const { return std::holds_alternative<JsonArray>(value_); }
    bool is_object() const { return std::holds_alternative<JsonObject>(value_); }

    // Each of these needs a value of its kind; test first. Anything else throws
    // std::bad_variant_access.
    bool boolean() const { return std::get<bool>(value_); }
    const std::string& text() const { return std::get<std::string>(value_); }
    std::string& text() { return std::get<std::string>(value_); }
    const Bytes& bytes() const { return std::get<Bytes>(value_); }
    Bytes& bytes() { return std::get<Bytes>(value_); }
    const JsonArray& array() const { return std::get<JsonArray>(value_); }
    JsonArray& array() { return std::get<JsonArray>(value_); }
    const JsonObject& object() const { return std::get<JsonObject>(value_); }
    JsonObject& object() { return std::get<JsonObject>(value_); }

    // An integer that fits exactly, else nothing. A real is never an integer, not even 12.0.
    std::optional<std::int64_t> as_i64() const;
    std::optional<std::uint64_t> as_u64() const;
    // Any number as a double, else nothing.
    std::optional<double> as_f64() const;

    // The value of a key when this is an object that has it, else nullptr.
    const Json* find(std::string_view key) const;

    // Integers compare by value; an integer never equals a real.
    bool operator==(const Json& other) const;

private:
    // An integer that fits int64_t is always held as one; uint64_t holds only what lies above.
    std::variant<std::monostate, bool, std::int64_t, std::uint64_t, double, std::string, Bytes, JsonArray,
                 JsonObject>
        value_;
};

struct JsonMember {
    std::string key;
    Json value;

    bool operator==(const JsonMember& other) const = default;
};

// How deep arrays and objects may nest. Everything read here may come from strangers.
inline constexpr int json_depth_limit = 128;

// Reads one value; only white space may follow it. A byte-order mark, invalid UTF-8 and everything else
// outside of RFC 8259 is refused. The error ends in " at line L column C".
Result<Json> parse_json(std::string_view text);

// Compact text. Only `"`, `\` and control characters are escaped; invalid UTF-8 becomes U+FFFD, numbers
// that are not finite become null, bytes become an array of numbers. A real keeps a point or an
// exponent ("2.0"), so that reading it back gives a real again. Never fails.
std::string write_json(const Json& value);

// The same, indented by two blanks, "{}" and "[]" for empty ones, without a final line end.
std::string write_json_pretty(const Json& value);

}  // namespace qv
