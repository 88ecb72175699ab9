#include "engine/bencode/reader.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/text.h"

namespace qv::bencode {

namespace {

std::unexpected<Error> malformed(std::string text) { return fail(std::move(text), ErrorKind::invalid_input); }

std::string_view name_of(Type type) {
    switch (type) {
        case Type::integer: return "an integer";
        case Type::string: return "a byte string";
        case Type::list: return "a list";
        case Type::dictionary: return "a dictionary";
    }
    return "";
}

// Steps over values and checks their syntax.
class Scanner {
public:
    explicit Scanner(std::string_view text) : text_(text) {}

    std::size_t offset() const { return offset_; }

    Result<> skip_value(int depth = 0) {
        if (take('i')) return skip_integer();
        if (take('l')) return skip_items(Type::list, depth + 1);
        if (take('d')) return skip_items(Type::dictionary, depth + 1);
        return skip_string();
    }

private:
    bool take(char c) {
        if (offset_ == text_.size() || text_[offset_] != c) return false;
        ++offset_;
        return true;
    }

    std::string_view take_digits() {
        const std::size_t start = offset_;
        while (offset_ < text_.size() && is_ascii_digit(text_[offset_])) ++offset_;
        return text_.substr(start, offset_ - start);
    }

    std::unexpected<Error> expected(std::string_view what) const {
        if (offset_ == text_.size()) return malformed("unexpected end of bencode");
        return malformed(fmt::format("expected {} at offset {}", what, offset_));
    }

    Result<> skip_integer() {
        take('-');
        if (take_digits().empty() || !take('e')) return expected("a digit");
        return {};
    }

    Result<> skip_string() {
        const std::string_view digits = take_digits();
        if (digits.empty() || !take(':')) return expected(name_of(Type::string));
        std::size_t length = 0;
        const auto parsed = std::from_chars(digits.data(), digits.data() + digits.size(), length);
        if (parsed.ec != std::errc{} || length > text_.size() - offset_)
            return malformed("byte string is longer than the data");
        offset_ += length;
        return {};
    }

    Result<> skip_items(Type type, int depth) {
        if (depth > max_depth) return malformed(fmt::format("nested deeper than {} levels", max_depth));
        while (!take('e')) {
            if (type == Type::dictionary) QV_TRY(skip_string());
            QV_TRY(skip_value(depth));
        }
        return {};
    }

    std::string_view text_;
    std::size_t offset_ = 0;
};

void describe_into(std::string& out, Value value) {
    std::string_view separator;
    switch (value.type()) {
        case Type::integer: out += value.raw().text().substr(1, value.raw().size() - 2); break;
        case Type::string: out += describe_string(*value.as<std::string_view>()); break;
        case Type::list: {
            const List list = *value.as<List>();
            out += '[';
            for (const Value item : list) {
                out += std::exchange(separator, ", ");
                describe_into(out, item);
            }
            out += ']';
            break;
        }
        case Type::dictionary: {
            const Dictionary dictionary = *value.as<Dictionary>();
            out += '{';
            for (const auto [key, item] : dictionary) {
                out += fmt::format("{}{}: ", std::exchange(separator, ", "), describe_string(key));
                describe_into(out, item);
            }
            out += '}';
            break;
        }
    }
}

}  // namespace

Type Value::type() const {
    switch (raw_.front()) {
        case 'i': return Type::integer;
        case 'l': return Type::list;
        case 'd': return Type::dictionary;
        default: return Type::string;
    }
}

Result<std::string_view> Value::content(Type expected) const {
    if (type() != expected)
        return malformed(fmt::format("invalid type: {}, expected {}", name_of(type()), name_of(expected)));
    if (expected == Type::string) return raw_.substr(raw_.find(':') + 1);
    return raw_.substr(1, raw_.size() - 2);
}

std::optional<Value> Items::next() {
    Scanner scanner(rest_);
    if (rest_.empty() || !scanner.skip_value()) return std::nullopt;
    const Value item(rest_.substr(0, scanner.offset()));
    rest_.remove_prefix(scanner.offset());
    return item;
}

std::size_t List::size() const {
    std::size_t count = 0;
    for (Items items(raw_); items.next();) ++count;
    return count;
}

void Dictionary::Iterator::operator++() {
    const auto key = items_.next();
    const auto value = items_.next();
    current_.reset();
    if (key && value) current_ = Entry{*key->as<std::string_view>(), *value};
}

Result<std::optional<Value>> Dictionary::find(std::string_view key) const {
    std::optional<Value> found;
    for (const Entry entry : *this) {
        if (entry.key != key) continue;
        if (found) return malformed(fmt::format("duplicate field `{}`", key));
        found = entry.value;
    }
    return found;
}

Error Dictionary::missing_field(std::string_view key) {
    return Error(fmt::format("missing field `{}`", key), ErrorKind::invalid_input);
}

Result<Value> parse_prefix(ByteView bytes) {
    Scanner scanner(bytes.text());
    QV_TRY(scanner.skip_value());
    return Value(bytes.text().substr(0, scanner.offset()));
}

Result<Value> parse(ByteView bytes) {
    QV_TRY(const Value value, parse_prefix(bytes));
    if (const std::size_t remaining = bytes.size() - value.raw().size(); remaining > 0)
        return malformed(fmt::format("deserialized successfully, but {} bytes remaining", remaining));
    return value;
}

Result<Dictionary> parse_dictionary(ByteView bytes) {
    QV_TRY(const Value value, parse(bytes));
    return value.as<Dictionary>();
}

std::string describe(Value value) {
    std::string text;
    describe_into(text, value);
    return text;
}

std::string describe_string(std::string_view bytes) {
    const bool printable = std::ranges::all_of(bytes, [](char c) { return c >= ' ' && c <= '~'; });
    return printable ? fmt::format("\"{}\"", bytes) : fmt::format("<{} bytes>", bytes.size());
}

}  // namespace qv::bencode
