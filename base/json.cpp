#include "base/json.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstring>
#include <memory>
#include <stdexcept>

#include <fmt/format.h>

#include "base/numbers.h"
#include "base/text.h"

namespace qv {

JsonObject::JsonObject() = default;
JsonObject::JsonObject(std::initializer_list<JsonMember> members) : members_(members) {}
JsonObject::JsonObject(const JsonObject&) = default;
JsonObject::JsonObject(JsonObject&&) noexcept = default;
JsonObject& JsonObject::operator=(const JsonObject&) = default;
JsonObject& JsonObject::operator=(JsonObject&&) noexcept = default;
JsonObject::~JsonObject() = default;

const Json* JsonObject::find(std::string_view key) const {
    for (auto member = members_.rbegin(); member != members_.rend(); ++member) {
        if (member->key == key) return &member->value;
    }
    return nullptr;
}

Json* JsonObject::find(std::string_view key) { return const_cast<Json*>(std::as_const(*this).find(key)); }

void JsonObject::set(std::string_view key, Json value) {
    if (Json* present = find(key)) {
        *present = std::move(value);
    } else {
        append(std::string(key), std::move(value));
    }
}

Json& JsonObject::append(std::string key, Json value) {
    return members_.emplace_back(std::move(key), std::move(value)).value;
}

void JsonObject::reserve(std::size_t count) { members_.reserve(count); }

bool JsonObject::remove(std::string_view key) {
    return std::erase_if(members_, [&](const JsonMember& member) { return member.key == key; }) > 0;
}

std::size_t JsonObject::size() const { return members_.size(); }
bool JsonObject::empty() const { return members_.empty(); }
const JsonMember* JsonObject::begin() const { return members_.data(); }
const JsonMember* JsonObject::end() const { return members_.data() + members_.size(); }
JsonMember* JsonObject::begin() { return members_.data(); }
JsonMember* JsonObject::end() { return members_.data() + members_.size(); }
bool JsonObject::operator==(const JsonObject& other) const { return members_ == other.members_; }

Json::Json(const Json& other) {
    switch (other.kind_) {
        case Kind::null: break;
        case Kind::boolean: boolean_ = other.boolean_; break;
        case Kind::integer: integer_ = other.integer_; break;
        case Kind::large: large_ = other.large_; break;
        case Kind::real: real_ = other.real_; break;
        case Kind::text: std::construct_at(&text_, other.text_); break;
        case Kind::bytes: std::construct_at(&bytes_, other.bytes_); break;
        case Kind::array: std::construct_at(&array_, other.array_); break;
        case Kind::object: std::construct_at(&object_, other.object_); break;
    }
    kind_ = other.kind_;
}

Json::Json(Json&& other) noexcept { take(other); }

Json& Json::operator=(Json&& other) noexcept {
    if (this != &other) {
        Json taken(std::move(other));  // `other` may live inside this very value
        if (kind_ >= Kind::text) destroy();
        take(taken);
    }
    return *this;
}

void Json::take(Json& other) noexcept {
    switch (other.kind_) {
        case Kind::null: break;
        case Kind::boolean: boolean_ = other.boolean_; break;
        case Kind::integer: integer_ = other.integer_; break;
        case Kind::large: large_ = other.large_; break;
        case Kind::real: real_ = other.real_; break;
        case Kind::text: std::construct_at(&text_, std::move(other.text_)); break;
        case Kind::bytes: std::construct_at(&bytes_, std::move(other.bytes_)); break;
        case Kind::array: std::construct_at(&array_, std::move(other.array_)); break;
        case Kind::object: std::construct_at(&object_, std::move(other.object_)); break;
    }
    kind_ = other.kind_;
    if (other.kind_ >= Kind::text) other.destroy();
    other.kind_ = Kind::null;
}

void Json::destroy() noexcept {
    switch (kind_) {
        case Kind::text: std::destroy_at(&text_); break;
        case Kind::bytes: std::destroy_at(&bytes_); break;
        case Kind::array: std::destroy_at(&array_); break;
        case Kind::object: std::destroy_at(&object_); break;
        default: break;
    }
    kind_ = Kind::null;
}

void Json::wrong_kind() { throw std::logic_error("a JSON value of another kind was expected"); }

std::optional<std::int64_t> Json::as_i64() const {
    if (kind_ == Kind::integer) return integer_;
    return std::nullopt;
}

std::optional<std::uint64_t> Json::as_u64() const {
    if (kind_ == Kind::large) return large_;
    if (kind_ == Kind::integer && integer_ >= 0) return static_cast<std::uint64_t>(integer_);
    return std::nullopt;
}

std::optional<double> Json::as_f64() const {
    switch (kind_) {
        case Kind::integer: return static_cast<double>(integer_);
        case Kind::large: return static_cast<double>(large_);
        case Kind::real: return real_;
        default: return std::nullopt;
    }
}

const Json* Json::find(std::string_view key) const { return is_object() ? object_.find(key) : nullptr; }

bool Json::operator==(const Json& other) const {
    if (kind_ != other.kind_) return false;
    switch (kind_) {
        case Kind::null: return true;
        case Kind::boolean: return boolean_ == other.boolean_;
        case Kind::integer: return integer_ == other.integer_;
        case Kind::large: return large_ == other.large_;
        case Kind::real: return real_ == other.real_;
        case Kind::text: return text_ == other.text_;
        case Kind::bytes: return bytes_ == other.bytes_;
        case Kind::array: return array_ == other.array_;
        case Kind::object: return object_ == other.object_;
    }
    return false;
}

namespace {

// Skips characters that stand for themselves in a JSON text: ASCII without `"`, `\` and control characters.
const char* skip_plain(const char* at, const char* end) {
    constexpr std::uint64_t ones = 0x0101010101010101;
    constexpr std::uint64_t tops = 0x8080808080808080;
    while (end - at >= 8) {
        std::uint64_t word;
        std::memcpy(&word, at, 8);
        // A byte's top bit ends up set when the byte is not plain. Borrows can only add bits, and only
        // where a lower byte has set its own.
        const std::uint64_t quote = (word ^ (ones * '"')) - ones;
        const std::uint64_t slash = (word ^ (ones * '\\')) - ones;
        if (((word | (word - ones * ' ') | quote | slash) & tops) != 0) break;
        at += 8;
    }
    while (at < end && static_cast<signed char>(*at) >= ' ' && *at != '"' && *at != '\\') ++at;
    return at;
}

// Reads a text from front to back, once. Every function begins at `at_`, leaves `at_` behind what it
// read, and on failure at the character that is wrong.
class Parser {
public:
    explicit Parser(std::string_view text) : text_(text), at_(text.data()), end_(at_ + text.size()) {}

    Result<Json> whole() {
        Json root;
        if (value(root, 0)) {
            skip_space();
            if (at_ == end_) return root;
            fault("trailing characters");
        }
        const auto passed = static_cast<std::size_t>(at_ - text_.data());
        return fail(problem_ + json_place(text_, passed + 1), ErrorKind::invalid_input);
    }

private:
    bool fault(const char* problem) {
        problem_ = problem;
        return false;
    }

    bool next_is(char letter) const { return at_ < end_ && *at_ == letter; }

    void skip_space() {
        while (at_ < end_ && (*at_ == ' ' || *at_ == '\n' || *at_ == '\r' || *at_ == '\t')) ++at_;
    }

    bool value(Json& out, int depth) {
        skip_space();
        if (at_ == end_) return fault("EOF while parsing a value");
        switch (*at_) {
            case '{': return object(out, depth);
            case '[': return array(out, depth);
            case '"': out = std::string(); return string(out.text());
            case 't': out = true; return word("true");
            case 'f': out = false; return word("false");
            case 'n': return word("null");
            default: return number(out);
        }
    }

    bool word(std::string_view expected) {
        for (char letter : expected) {
            if (at_ == end_) return fault("EOF while parsing a value");
            if (*at_ != letter) return fault("expected ident");
            ++at_;
        }
        return true;
    }

    bool opening_bracket(int depth) {
        if (depth == json_depth_limit) return fault("recursion limit exceeded");
        ++at_;
        skip_space();
        return true;
    }

    bool array(Json& out, int depth) {
        if (!opening_bracket(depth)) return false;
        JsonArray& items = (out = JsonArray()).array();
        if (!next_is(']')) {
            items.reserve(usual_size_[depth].array);
            do {
                if (!value(items.emplace_back(), depth + 1)) return false;
            } while (another());
            if (!next_is(']')) return fault(at_ == end_ ? "EOF while parsing a list" : "expected `,` or `]`");
            usual_size_[depth].array = items.size();
        }
        ++at_;
        return true;
    }

    bool object(Json& out, int depth) {
        if (!opening_bracket(depth)) return false;
        JsonObject& members = (out = JsonObject()).object();
        if (!next_is('}')) {
            members.reserve(usual_size_[depth].object);
            do {
                skip_space();
                if (!next_is('"'))
                    return fault(at_ == end_ ? "EOF while parsing an object" : "key must be a string");
                std::string key;
                if (!string(key)) return false;
                skip_space();
                if (!next_is(':')) return fault(at_ == end_ ? "EOF while parsing an object" : "expected `:`");
                ++at_;
                if (!value(members.append(std::move(key), Json()), depth + 1)) return false;
            } while (another());
            if (!next_is('}'))
                return fault(at_ == end_ ? "EOF while parsing an object" : "expected `,` or `}`");
            usual_size_[depth].object = members.size();
        }
        ++at_;
        return true;
    }

    // Passes a comma between two items.
    bool another() {
        skip_space();
        if (!next_is(',')) return false;
        ++at_;
        return true;
    }

    bool string(std::string& out) {
        const char* start = ++at_;
        while (true) {
            at_ = skip_plain(at_, end_);
            if (at_ == end_) return fault("EOF while parsing a string");
            if (*at_ == '"') {
                out.append(start, at_);
                ++at_;
                return true;
            }
            if (*at_ == '\\') {
                out.append(start, at_);
                if (!escape(out)) return false;
                start = at_;
            } else if (static_cast<unsigned char>(*at_) < ' ') {
                return fault("control character (\\u0000-\\u001F) found while parsing a string");
            } else {
                std::string_view rest(at_, end_);
                if (take_character(rest) == U'\uFFFD' && !std::string_view(at_, end_).starts_with("\uFFFD")) {
                    return fault("invalid unicode code point");
                }
                at_ = rest.data();
            }
        }
    }

    bool escape(std::string& out) {
        constexpr std::string_view letters = "\"\\/bfnrt";
        constexpr std::string_view meanings = "\"\\/\b\f\n\r\t";
        ++at_;
        if (at_ == end_) return fault("EOF while parsing a string");
        if (*at_ != 'u') {
            const std::size_t index = letters.find(*at_);
            if (index == std::string_view::npos) return fault("invalid escape");
            out += meanings[index];
            ++at_;
            return true;
        }
        ++at_;
        char32_t character = 0;
        if (!hex_digits(character)) return false;
        if (character >= 0xD800 && character < 0xDC00 && std::string_view(at_, end_).starts_with("\\u")) {
            const char* second_half = at_;
            char32_t second = 0;
            at_ += 2;
            if (!hex_digits(second)) return false;
            if (second >= 0xDC00 && second < 0xE000) {
                character = 0x10000 + ((character - 0xD800) << 10) + (second - 0xDC00);
            } else {
                at_ = second_half;
            }
        }
        append_character(out, character);  // a half without its partner becomes U+FFFD
        return true;
    }

    bool hex_digits(char32_t& unit) {
        if (end_ - at_ < 4) return fault("EOF while parsing a string");
        std::uint16_t digits = 0;
        const char* stop = std::from_chars(at_, at_ + 4, digits, 16).ptr;
        if (stop != at_ + 4) {
            at_ = stop;
            return fault("invalid escape");
        }
        at_ = stop;
        unit = digits;
        return true;
    }

    bool digits() {
        const char* start = at_;
        while (at_ < end_ && *at_ >= '0' && *at_ <= '9') ++at_;
        return at_ != start;
    }

    bool number(Json& out) {
        const char* start = at_;
        const bool negative = next_is('-');
        if (negative) ++at_;
        if (next_is('0')) {
            ++at_;
            if (at_ < end_ && *at_ >= '0' && *at_ <= '9') return fault("invalid number");
        } else if (!digits()) {
            return fault(negative ? "invalid number" : "expected value");
        }
        bool real = false;
        if (next_is('.')) {
            real = true;
            ++at_;
            if (!digits()) return fault("invalid number");
        }
        if (next_is('e') || next_is('E')) {
            real = true;
            ++at_;
            if (next_is('+') || next_is('-')) ++at_;
            if (!digits()) return fault("invalid number");
        }
        return real ? real_number(start, out) : integer(start, out);
    }

    bool integer(const char* start, Json& out) {
        std::int64_t number = 0;
        std::uint64_t large = 0;
        if (std::from_chars(start, at_, number).ec == std::errc()) {
            out = number;
        } else if (std::from_chars(start, at_, large).ec == std::errc()) {
            out = large;
        } else {
            return real_number(start, out);
        }
        return true;
    }

    bool real_number(const char* start, Json& out) {
        double number = 0;
        if (std::from_chars(start, at_, number).ec != std::errc()) {
            number = parse_decimal({start, at_}).value_or(0);  // distinguishes too large from too small
            if (std::isinf(number)) return fault("number out of range");
        }
        out = number;
        return true;
    }

    std::string_view text_;
    const char* at_;
    const char* end_;
    std::string problem_;

    // Neighbours tend to have the same shape, so the size of the last array and object of each depth predicts
    // what capacity the next one needs. What is reserved in vain never exceeds what was filled before.
    struct Sizes {
        std::size_t array = 0;
        std::size_t object = 0;
    };
    std::array<Sizes, json_depth_limit> usual_size_;
};

class Writer {
public:
    explicit Writer(bool pretty) : pretty_(pretty) {}

    std::string text;

    void value(const Json& json) {
        if (json.is_null()) {
            text += "null";
        } else if (json.is_bool()) {
            text += json.boolean() ? "true" : "false";
        } else if (auto integer = json.as_i64()) {
            number(*integer);
        } else if (auto large = json.as_u64()) {
            number(*large);
        } else if (json.is_real()) {
            real(*json.as_f64());
        } else if (json.is_text()) {
            string(json.text());
        } else if (json.is_bytes()) {
            list(json.bytes(), '[', ']', [this](std::uint8_t byte) { number(byte); });
        } else if (json.is_array()) {
            list(json.array(), '[', ']', [this](const Json& item) { value(item); });
        } else {
            list(json.object(), '{', '}', [this](const JsonMember& member) {
                string(member.key);
                text += pretty_ ? ": " : ":";
                value(member.value);
            });
        }
    }

private:
    template <class Items, class Write>
    void list(const Items& items, char open, char close, Write write) {
        text += open;
        ++depth_;
        bool first = true;
        for (const auto& item : items) {
            if (!first) text += ',';
            first = false;
            new_line();
            write(item);
        }
        --depth_;
        if (!first) new_line();
        text += close;
    }

    void new_line() {
        if (!pretty_) return;
        text += '\n';
        text.append(2 * depth_, ' ');
    }

    template <class Number>
    void number(Number value) {
        std::array<char, 32> digits;
        text.append(digits.data(), std::to_chars(digits.data(), digits.data() + digits.size(), value).ptr);
    }

    void real(double value) {
        if (!std::isfinite(value)) {
            text += "null";
            return;
        }
        const std::size_t start = text.size();
        number(value);
        if (text.find_first_of(".e", start) == std::string::npos) text += ".0";
    }

    void string(std::string_view rest) {
        text += '"';
        while (true) {
            const char* end = rest.data() + rest.size();
            const char* plain = skip_plain(rest.data(), end);
            text.append(rest.data(), plain);
            rest = {plain, end};
            if (rest.empty()) break;
            const char32_t character = take_character(rest);
            if (character < 0x80) {
                escape(static_cast<char>(character));
            } else {
                append_character(text, character);
            }
        }
        text += '"';
    }

    void escape(char letter) {
        constexpr std::string_view meanings = "\"\\\b\f\n\r\t";
        constexpr std::string_view letters = "\"\\bfnrt";
        text += '\\';
        if (const std::size_t index = meanings.find(letter); index != std::string_view::npos) {
            text += letters[index];
        } else {
            text += letter < 0x10 ? "u000" : "u001";
            text += "0123456789abcdef"[letter & 15];
        }
    }

    bool pretty_;
    std::size_t depth_ = 0;
};

std::string write(const Json& value, bool pretty) {
    Writer writer(pretty);
    writer.value(value);
    return std::move(writer.text);
}

}  // namespace

std::string json_place(std::string_view text, std::size_t passed) {
    text = text.substr(0, passed);
    const auto lines = std::ranges::count(text, '\n');
    const std::size_t line_start = text.rfind('\n') + 1;  // 0 on the first line
    return fmt::format(" at line {} column {}", lines + 1, text.size() - line_start);
}

Result<Json> parse_json(std::string_view text) { return Parser(text).whole(); }

std::string write_json(const Json& value) { return write(value, false); }

std::string write_json_pretty(const Json& value) { return write(value, true); }

}  // namespace qv
