#include "base/json.h"

#include <array>
#include <charconv>
#include <cmath>
#include <cstring>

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

void JsonObject::append(std::string key, Json value) {
    members_.push_back(JsonMember{std::move(key), std::move(value)});
}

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

std::optional<std::int64_t> Json::as_i64() const {
    if (const auto* number = std::get_if<std::int64_t>(&value_)) return *number;
    return std::nullopt;
}

std::optional<std::uint64_t> Json::as_u64() const {
    if (const auto* number = std::get_if<std::uint64_t>(&value_)) return *number;
    if (const auto* number = std::get_if<std::int64_t>(&value_); number && *number >= 0) {
        return static_cast<std::uint64_t>(*number);
    }
    return std::nullopt;
}

std::optional<double> Json::as_f64() const {
    if (const auto* number = std::get_if<double>(&value_)) return *number;
    if (const auto* number = std::get_if<std::int64_t>(&value_)) return static_cast<double>(*number);
    if (const auto* number = std::get_if<std::uint64_t>(&value_)) return static_cast<double>(*number);
    return std::nullopt;
}

const Json* Json::find(std::string_view key) const { return is_object() ? object().find(key) : nullptr; }

bool Json::operator==(const Json& other) const { return value_ == other.value_; }

namespace {

// Length of the UTF-8 sequence at `at`, or 0 when it is invalid. `bad` then holds the length of the part
// that one replacement character stands for.
int utf8_length(const char* at, const char* end, int& bad) {
    auto byte = [&](int index) {
        return at + index < end ? static_cast<unsigned char>(at[index]) : static_cast<unsigned char>(0);
    };
    const unsigned char first = byte(0);
    if (first < 0x80) return 1;
    bad = 1;
    if (first < 0xC2 || first > 0xF4) return 0;
    const int length = first < 0xE0 ? 2 : first < 0xF0 ? 3 : 4;
    unsigned char low = 0x80;
    unsigned char high = 0xBF;
    if (first == 0xE0) low = 0xA0;   // shorter forms exist
    if (first == 0xED) high = 0x9F;  // surrogates
    if (first == 0xF0) low = 0x90;
    if (first == 0xF4) high = 0x8F;  // above U+10FFFF
    for (int index = 1; index < length; ++index) {
        if (byte(index) < low || byte(index) > high) return 0;
        bad = index + 1;
        low = 0x80;
        high = 0xBF;
    }
    return length;
}

void append_utf8(std::string& out, char32_t code) {
    auto put = [&](char32_t byte) { out.push_back(static_cast<char>(static_cast<unsigned char>(byte))); };
    if (code < 0x80) {
        put(code);
    } else if (code < 0x800) {
        put(0xC0 | (code >> 6));
        put(0x80 | (code & 0x3F));
    } else if (code < 0x10000) {
        put(0xE0 | (code >> 12));
        put(0x80 | ((code >> 6) & 0x3F));
        put(0x80 | (code & 0x3F));
    } else {
        put(0xF0 | (code >> 18));
        put(0x80 | ((code >> 12) & 0x3F));
        put(0x80 | ((code >> 6) & 0x3F));
        put(0x80 | (code & 0x3F));
    }
}

// Skips characters that stand for themselves in a JSON text: ASCII without `"`, `\` and control characters.
const char* skip_plain(const char* at, const char* end) {
    constexpr std::uint64_t ones = 0x0101010101010101;
    constexpr std::uint64_t tops = 0x8080808080808080;
    while (end - at >= 8) {
        std::uint64_t word;
        std::memcpy(&word, at, 8);
        const std::uint64_t quote = word ^ (ones * '"');
        const std::uint64_t slash = word ^ (ones * '\\');
        const std::uint64_t special = (word | (word - ones * 0x20) | (quote - ones) | (slash - ones)) & tops;
        if (special != 0) break;
        at += 8;
    }
    while (at < end) {
        const auto byte = static_cast<unsigned char>(*at);
        if (byte < 0x20 || byte >= 0x80 || byte == '"' || byte == '\\') break;
        ++at;
    }
    return at;
}

class Parser {
public:
    explicit Parser(std::string_view text) : begin_(text.data()), at_(begin_), end_(begin_ + text.size()) {}

    Result<Json> whole() {
        Json root;
        if (value(root, 0)) {
            skip_space();
            if (at_ == end_) return root;
            fault("trailing characters");
        }
        return fail(problem_ + position(), ErrorKind::invalid_input);
    }

private:
    // Notes what is wrong with the character at `at_`.
    bool fault(std::string_view problem) {
        problem_ = problem;
        return false;
    }

    std::string position() const {
        const char* last = at_ < end_ ? at_ : end_ - 1;
        std::size_t line = 1;
        std::size_t column = 0;
        for (const char* at = begin_; at <= last && at < end_; ++at) {
            ++column;
            if (*at == '\n' && at != last) {
                ++line;
                column = 0;
            }
        }
        return " at line " + std::to_string(line) + " column " + std::to_string(column);
    }

    void skip_space() {
        while (at_ < end_ && (*at_ == ' ' || *at_ == '\n' || *at_ == '\r' || *at_ == '\t')) ++at_;
    }

    bool value(Json& out, int depth) {
        skip_space();
        if (at_ == end_) return fault("EOF while parsing a value");
        switch (*at_) {
            case '{': return object(out, depth);
            case '[': return array(out, depth);
            case '"': {
                std::string text;
                if (!string(text)) return false;
                out = Json(std::move(text));
                return true;
            }
            case 't': return word("true", out, Json(true));
            case 'f': return word("false", out, Json(false));
            case 'n': return word("null", out, Json());
            default: return number(out);
        }
    }

    bool word(std::string_view expected, Json& out, Json meaning) {
        for (char letter : expected) {
            if (at_ == end_) return fault("EOF while parsing a value");
            if (*at_ != letter) return fault("expected ident");
            ++at_;
        }
        out = std::move(meaning);
        return true;
    }

    bool array(Json& out, int depth) {
        if (depth == json_depth_limit) return fault("recursion limit exceeded");
        ++at_;
        JsonArray items;
        skip_space();
        if (at_ < end_ && *at_ == ']') {
            ++at_;
            out = std::move(items);
            return true;
        }
        while (true) {
            if (!value(items.emplace_back(), depth + 1)) return false;
            skip_space();
            if (at_ == end_) return fault("EOF while parsing a list");
            if (*at_ == ']') break;
            if (*at_ != ',') return fault("expected `,` or `]`");
            ++at_;
            skip_space();
            if (at_ < end_ && *at_ == ']') return fault("trailing comma");
        }
        ++at_;
        out = std::move(items);
        return true;
    }

    bool object(Json& out, int depth) {
        if (depth == json_depth_limit) return fault("recursion limit exceeded");
        ++at_;
        JsonObject members;
        skip_space();
        if (at_ < end_ && *at_ == '}') {
            ++at_;
            out = std::move(members);
            return true;
        }
        while (true) {
            if (at_ == end_) return fault("EOF while parsing an object");
            if (*at_ != '"') return fault("key must be a string");
            std::string key;
            if (!string(key)) return false;
            skip_space();
            if (at_ == end_) return fault("EOF while parsing an object");
            if (*at_ != ':') return fault("expected `:`");
            ++at_;
            Json member;
            if (!value(member, depth + 1)) return false;
            members.append(std::move(key), std::move(member));
            skip_space();
            if (at_ == end_) return fault("EOF while parsing an object");
            if (*at_ == '}') break;
            if (*at_ != ',') return fault("expected `,` or `}`");
            ++at_;
            skip_space();
            if (at_ < end_ && *at_ == '}') return fault("trailing comma");
        }
        ++at_;
        out = std::move(members);
        return true;
    }

    bool string(std::string& out) {
        const char* start = ++at_;
        while (true) {
            at_ = skip_plain(at_, end_);
            if (at_ == end_) return fault("EOF while parsing a string");
            const auto byte = static_cast<unsigned char>(*at_);
            if (byte == '"') {
                out.append(start, at_);
                ++at_;
                return true;
            }
            if (byte == '\\') {
                out.append(start, at_);
                if (!escape(out)) return false;
                start = at_;
            } else if (byte < 0x20) {
                return fault("control character (\\u0000-\\u001F) found while parsing a string");
            } else {
                int bad = 0;
                const int length = utf8_length(at_, end_, bad);
                if (length == 0) return fault("invalid unicode code point");
                at_ += length;
            }
        }
    }

    bool escape(std::string& out) {
        ++at_;
        if (at_ == end_) return fault("EOF while parsing a string");
        switch (*at_) {
            case '"': out.push_back('"'); break;
            case '\\': out.push_back('\\'); break;
            case '/': out.push_back('/'); break;
            case 'b': out.push_back('\b'); break;
            case 'f': out.push_back('\f'); break;
            case 'n': out.push_back('\n'); break;
            case 'r': out.push_back('\r'); break;
            case 't': out.push_back('\t'); break;
            case 'u': {
                ++at_;
                char32_t code = 0;
                if (!four_digits(code)) return false;
                if (code >= 0xDC00 && code < 0xE000) return fault("lone leading surrogate in hex escape");
                if (code >= 0xD800 && code < 0xDC00) {
                    if (end_ - at_ < 2 || at_[0] != '\\' || at_[1] != 'u') {
                        return fault("unexpected end of hex escape");
                    }
                    at_ += 2;
                    char32_t second = 0;
                    if (!four_digits(second)) return false;
                    if (second < 0xDC00 || second >= 0xE000) {
                        return fault("lone leading surrogate in hex escape");
                    }
                    code = 0x10000 + ((code - 0xD800) << 10) + (second - 0xDC00);
                }
                append_utf8(out, code);
                return true;
            }
            default: return fault("invalid escape");
        }
        ++at_;
        return true;
    }

    bool four_digits(char32_t& code) {
        for (int count = 0; count < 4; ++count, ++at_) {
            if (at_ == end_) return fault("EOF while parsing a string");
            const char digit = *at_;
            char32_t nibble = 0;
            if (digit >= '0' && digit <= '9') {
                nibble = static_cast<char32_t>(digit - '0');
            } else if (digit >= 'a' && digit <= 'f') {
                nibble = static_cast<char32_t>(digit - 'a' + 10);
            } else if (digit >= 'A' && digit <= 'F') {
                nibble = static_cast<char32_t>(digit - 'A' + 10);
            } else {
                return fault("invalid escape");
            }
            code = code * 16 + nibble;
        }
        return true;
    }

    bool digits() {
        const char* start = at_;
        while (at_ < end_ && *at_ >= '0' && *at_ <= '9') ++at_;
        return at_ != start;
    }

    bool number(Json& out) {
        const char* start = at_;
        const bool negative = *at_ == '-';
        if (negative) ++at_;
        const char* whole = at_;
        if (!digits()) return fault(negative ? "invalid number" : "expected value");
        if (*whole == '0' && at_ - whole > 1) {
            at_ = whole + 1;
            return fault("invalid number");
        }
        bool real = false;
        if (at_ < end_ && *at_ == '.') {
            real = true;
            ++at_;
            if (!digits()) return fault("invalid number");
        }
        if (at_ < end_ && (*at_ == 'e' || *at_ == 'E')) {
            real = true;
            ++at_;
            if (at_ < end_ && (*at_ == '+' || *at_ == '-')) ++at_;
            if (!digits()) return fault("invalid number");
        }
        if (!real) {
            std::int64_t integer = 0;
            if (std::from_chars(start, at_, integer).ec == std::errc()) {
                out = Json(integer);
                return true;
            }
            std::uint64_t large = 0;
            if (std::from_chars(start, at_, large).ec == std::errc()) {
                out = Json(large);
                return true;
            }
        }
        double number = 0;
        if (std::from_chars(start, at_, number).ec != std::errc()) return fault("number out of range");
        out = Json(number);
        return true;
    }

    const char* begin_;
    const char* at_;
    const char* end_;
    std::string problem_;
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

    void string(std::string_view value) {
        text += '"';
        const char* at = value.data();
        const char* end = at + value.size();
        while (true) {
            const char* plain = skip_plain(at, end);
            text.append(at, plain);
            at = plain;
            if (at == end) break;
            const auto byte = static_cast<unsigned char>(*at);
            if (byte >= 0x80) {
                int bad = 0;
                const int length = utf8_length(at, end, bad);
                if (length > 0) {
                    text.append(at, static_cast<std::size_t>(length));
                } else {
                    text += "\xEF\xBF\xBD";
                }
                at += length > 0 ? length : bad;
                continue;
            }
            escape(byte);
            ++at;
        }
        text += '"';
    }

    void escape(unsigned char byte) {
        switch (byte) {
            case '"': text += "\\\""; break;
            case '\\': text += "\\\\"; break;
            case '\b': text += "\\b"; break;
            case '\f': text += "\\f"; break;
            case '\n': text += "\\n"; break;
            case '\r': text += "\\r"; break;
            case '\t': text += "\\t"; break;
            default: {
                constexpr std::string_view hex = "0123456789abcdef";
                text += "\\u00";
                text += hex[byte >> 4];
                text += hex[byte & 15];
            }
        }
    }

    bool pretty_;
    std::size_t depth_ = 0;
};

}  // namespace

Result<Json> parse_json(std::string_view text) { return Parser(text).whole(); }

std::string write_json(const Json& value) {
    Writer writer(false);
    writer.value(value);
    return std::move(writer.text);
}

std::string write_json_pretty(const Json& value) {
    Writer writer(true);
    writer.value(value);
    return std::move(writer.text);
}

}  // namespace qv
