#include "src/torrent/feed/xml_reader.h"

#include <algorithm>
#include <charconv>
#include <cstdint>

#include "base/text.h"

namespace qv::torrent {
namespace {

using Kind = XmlEvent::Kind;

constexpr std::string_view blanks = " \t\r\n";
constexpr std::size_t npos = std::string_view::npos;

// Takes the first `count` bytes off the text, or all that it has.
std::string_view take(std::string_view& text, std::size_t count) {
    const std::string_view taken = text.substr(0, count);
    text.remove_prefix(taken.size());
    return taken;
}

void skip_blanks(std::string_view& text) { take(text, text.find_first_not_of(blanks)); }

// The first ">" outside of quotes.
std::size_t find_tag_end(std::string_view text) {
    constexpr std::string_view stops = ">\"'";
    std::size_t at = text.find_first_of(stops);
    while (at != npos && text[at] != '>') {
        at = text.find(text[at], at + 1);
        if (at != npos) at = text.find_first_of(stops, at + 1);
    }
    return at;
}

std::optional<std::string> resolve_character(std::string_view digits) {
    const bool hexadecimal = digits.starts_with('x') || digits.starts_with('X');
    if (hexadecimal) digits.remove_prefix(1);
    if (digits.starts_with('+')) digits.remove_prefix(1);
    std::uint32_t code = 0;
    const char* end = digits.data() + digits.size();
    const auto [stop, error] = std::from_chars(digits.data(), end, code, hexadecimal ? 16 : 10);
    const bool is_scalar_value = code <= 0x10FFFF && (code < 0xD800 || code > 0xDFFF);
    if (error != std::errc() || stop != end || !is_scalar_value) return std::nullopt;
    std::string text;
    append_character(text, code);
    return text;
}

std::string resolve_references(std::string_view rest) {
    constexpr std::size_t max_reference_size = 11;  // with "&" and ";"
    std::string text(take(rest, rest.find('&')));
    while (!rest.empty()) {
        const std::size_t end = rest.substr(0, max_reference_size).find(';');
        const std::string_view written = take(rest, end == npos ? 1 : end + 1);
        const auto resolved = end == npos ? std::nullopt : resolve_entity(written.substr(1, end - 1));
        text += resolved ? std::string_view(*resolved) : written;
        text += take(rest, rest.find('&'));
    }
    return text;
}

// Takes ` = "value"` off the text. Nothing for an attribute without a value or without quotes.
std::optional<std::string_view> take_attribute_value(std::string_view& rest) {
    skip_blanks(rest);
    if (!rest.starts_with('=')) return std::nullopt;
    rest.remove_prefix(1);
    skip_blanks(rest);
    const bool is_quoted = rest.starts_with('"') || rest.starts_with('\'');
    const std::size_t end = is_quoted ? rest.find(rest.front(), 1) : rest.find_first_of(blanks);
    const std::string_view value = take(rest, end);
    if (!is_quoted || end == npos) return std::nullopt;
    rest.remove_prefix(1);
    return value.substr(1);
}

}  // namespace

std::optional<XmlEvent> XmlReader::next() {
    auto event = skip_ignored_markup() ? read_event() : std::nullopt;
    if (!event) rest_ = {};
    return event;
}

std::optional<XmlEvent> XmlReader::read_event() {
    if (rest_.empty()) return std::nullopt;
    if (rest_.starts_with('&')) return read_reference();
    if (rest_.starts_with("</")) return read_end_tag();
    if (rest_.starts_with("<!")) {
        const auto text = take_between("<![CDATA[", "]]>");
        if (!text) return std::nullopt;
        return XmlEvent{Kind::text, *text};
    }
    if (rest_.starts_with('<')) return read_start_tag();
    return XmlEvent{Kind::text, take(rest_, rest_.find_first_of("<&"))};
}

std::optional<XmlEvent> XmlReader::read_reference() {
    const auto name = take_between("&", ";");
    if (!name || name->find_first_of("<&") != npos) return std::nullopt;
    return XmlEvent{Kind::reference, *name};
}

std::optional<XmlEvent> XmlReader::read_start_tag() {
    const std::size_t end = find_tag_end(rest_);
    if (end == npos) return std::nullopt;
    std::string_view inside = take(rest_, end + 1).substr(1, end - 1);
    const bool is_empty = inside.ends_with('/');
    if (is_empty) inside.remove_suffix(1);
    const std::string_view name = take(inside, inside.find_first_of(blanks));
    if (!is_empty) open_tags_.push_back(name);
    return XmlEvent{is_empty ? Kind::empty_tag : Kind::start_tag, name, inside};
}

std::optional<XmlEvent> XmlReader::read_end_tag() {
    const auto inside = take_between("</", ">");
    if (!inside || open_tags_.empty()) return std::nullopt;
    const std::string_view name = inside->substr(0, inside->find_last_not_of(blanks) + 1);
    if (name != open_tags_.back()) return std::nullopt;
    open_tags_.pop_back();
    return XmlEvent{Kind::end_tag, name};
}

bool XmlReader::skip_ignored_markup() {
    for (;;) {
        if (rest_.starts_with("<!--")) {
            if (!take_between("<!--", "-->")) return false;
        } else if (rest_.starts_with("<?")) {
            if (!take_between("<?", "?>")) return false;
        } else if (starts_with_ignoring_ascii_case(rest_, "<!DOCTYPE")) {
            if (!skip_doctype()) return false;
        } else {
            return true;
        }
    }
}

// It may hold declarations of its own.
bool XmlReader::skip_doctype() {
    std::size_t depth = 0;
    while (!rest_.empty()) {
        const char c = take(rest_, 1).front();
        if (c == '<') ++depth;
        if (c == '>' && --depth == 0) return true;
    }
    return false;
}

std::optional<std::string_view> XmlReader::take_between(std::string_view opening, std::string_view closing) {
    const std::size_t end = rest_.starts_with(opening) ? rest_.find(closing, opening.size()) : npos;
    if (end == npos) return std::nullopt;
    return take(rest_, end + closing.size()).substr(opening.size(), end - opening.size());
}

std::string_view local_name(std::string_view name) { return name.substr(name.find(':') + 1); }

std::optional<std::string> resolve_entity(std::string_view name) {
    if (name.starts_with('#')) return resolve_character(name.substr(1));
    if (name == "lt") return "<";
    if (name == "gt") return ">";
    if (name == "amp") return "&";
    if (name == "quot") return "\"";
    if (name == "apos") return "'";
    return std::nullopt;
}

std::optional<std::string> attribute_value(std::string_view attributes, std::string_view name) {
    for (skip_blanks(attributes); !attributes.empty(); skip_blanks(attributes)) {
        const std::string_view key = take(attributes, attributes.find_first_of("= \t\r\n"));
        const auto value = take_attribute_value(attributes);
        if (value && local_name(key) == name) return resolve_references(lossy_utf8(*value));
    }
    return std::nullopt;
}

}  // namespace qv::torrent
