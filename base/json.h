// JSON values (RFC 8259), read and written exactly.
//
// A Json keeps what the text said: members in their order, repeated keys, and 64-bit integers that no
// double could hold (1 and 1.0 stay different). It can also carry raw bytes and numbers that are not
// finite; both travel between script and program, neither exists in JSON text.
//
//     QV_TRY(auto root, parse_json(text));
//     if (const Json* name = root.find("name"); name && name->is_text()) greet(name->text());
//     std::string answer = write_json(JsonObject{{"ok", false}, {"error", "not connected"}});
//
// Costs: a value can take 40 times the size of its text in memory, and looking a member up is linear in the
// number of members. Whoever reads a remote answer therefore sets the request's `body_limit`.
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
#include <utility>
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
    Json& append(std::string key, Json value);
    // Reserves capacity for so many members.
    void reserve(std::size_t count);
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
    Json() {}  // null
    Json(std::nullptr_t) {}
    template <std::same_as<bool> T>
    Json(T value) : kind_(Kind::boolean), boolean_(value) {}
    template <std::integral T>
    requires(!std::same_as<T, bool>) Json(T value) : kind_(Kind::integer) {
        if (std::in_range<std::int64_t>(value)) {
            integer_ = static_cast<std::int64_t>(value);
        } else {
            kind_ = Kind::large;
            large_ = static_cast<std::uint64_t>(value);
        }
    }
    Json(double value) : kind_(Kind::real), real_(value) {}
    Json(std::string value) : kind_(Kind::text), text_(std::move(value)) {}
    Json(std::string_view value) : kind_(Kind::text), text_(value) {}
    Json(const char* value) : kind_(Kind::text), text_(value) {}
    Json(Bytes value) : kind_(Kind::bytes), bytes_(std::move(value)) {}
    Json(JsonArray value) : kind_(Kind::array), array_(std::move(value)) {}
    Json(JsonObject value) : kind_(Kind::object), object_(std::move(value)) {}

    // A Json that was moved from is null.
    Json(const Json& other);
    Json(Json&& other) noexcept;
    Json& operator=(const Json& other) { return *this = Json(other); }
    Json& operator=(Json&& other) noexcept;
    ~Json() {
        if (kind_ >= Kind::text) destroy();
    }

    bool is_null() const { return kind_ == Kind::null; }
    bool is_bool() const { return kind_ == Kind::boolean; }
    // Written without fraction and exponent.
    bool is_integer() const { return kind_ == Kind::integer || kind_ == Kind::large; }
    bool is_real() const { return kind_ == Kind::real; }
    bool is_number() const { return is_integer() || is_real(); }
    bool is_text() const { return kind_ == Kind::text; }
    bool is_bytes() const { return kind_ == Kind::bytes; }
    bool is_array() const { return kind_ == Kind::array; }
    bool is_object() const { return kind_ == Kind::object; }

    // Each of these needs a value of its kind; test first. Anything else is a mistake in the program and
    // throws std::logic_error.
    bool boolean() const { return need(Kind::boolean), boolean_; }
    const std::string& text() const { return need(Kind::text), text_; }
    std::string& text() { return need(Kind::text), text_; }
    const Bytes& bytes() const { return need(Kind::bytes), bytes_; }
    Bytes& bytes() { return need(Kind::bytes), bytes_; }
    const JsonArray& array() const { return need(Kind::array), array_; }
    JsonArray& array() { return need(Kind::array), array_; }
    const JsonObject& object() const { return need(Kind::object), object_; }
    JsonObject& object() { return need(Kind::object), object_; }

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
    // An integer that fits int64_t is always held as one; `large` holds only what lies above. The kinds
    // from `text` on own memory.
    enum class Kind : std::uint8_t { null, boolean, integer, large, real, text, bytes, array, object };

    void need(Kind kind) const {
        if (kind_ != kind) wrong_kind();
    }
    [[noreturn]] static void wrong_kind();
    void take(Json& other) noexcept;  // this one owns nothing yet
    void destroy() noexcept;

    Kind kind_ = Kind::null;
    union {
        bool boolean_;
        std::int64_t integer_;
        std::uint64_t large_;
        double real_;
        std::string text_;
        Bytes bytes_;
        JsonArray array_;
        JsonObject object_;
    };
};

struct JsonMember {
    std::string key;
    Json value;

    bool operator==(const JsonMember& other) const = default;
};

// How deep arrays and objects may nest. Everything read here may come from strangers.
inline constexpr int json_depth_limit = 128;

// Reads one value; only white space may follow it. A byte-order mark, invalid UTF-8 and everything else
// outside of RFC 8259 is refused. Half a character, which scripts write as "\ud83d" when they cut a text in
// the middle of it, is read as U+FFFD. The error ends in " at line L column C".
Result<Json> parse_json(std::string_view text);

// " at line L column C" for the last of so many bytes passed. Columns count bytes, both count from 1.
std::string json_place(std::string_view text, std::size_t passed);

// Compact text. Only `"`, `\` and control characters are escaped; invalid UTF-8 becomes U+FFFD, numbers
// that are not finite become null, bytes become an array of numbers. A real keeps a point or an
// exponent ("2.0"), so that reading it back yields a real again. Never fails.
std::string write_json(const Json& value);

// The same, indented by two blanks, "{}" and "[]" for empty ones, without a final line end.
std::string write_json_pretty(const Json& value);

}  // namespace qv
