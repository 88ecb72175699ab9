#include "base/text.h"

#include <algorithm>
#include <cstring>

#include <fmt/format.h>
#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/uchar.h>
#include <unicode/uloc.h>

namespace qv {

namespace {

constexpr char32_t replacement = 0xfffd;

struct Sequence {
    char32_t character;
    std::size_t length;
    bool valid;
};

// The sequence at the start of a text that is not empty. A character that breaks off is as long as what
// is there of it: the byte that ends it may begin the next one.
Sequence first_sequence(std::string_view text) {
    auto byte = [&](std::size_t i) { return static_cast<unsigned char>(text[i]); };
    const unsigned lead = byte(0);
    if (lead < 0x80) return {lead, 1, true};
    std::size_t length = 0;
    char32_t character = 0;
    // Overlong forms, surrogates and values above U+10FFFF already show in the second byte.
    unsigned low = 0x80, high = 0xbf;
    if (lead >= 0xc2 && lead <= 0xdf) {
        length = 2;
        character = lead & 0x1f;
    } else if (lead >= 0xe0 && lead <= 0xef) {
        length = 3;
        character = lead & 0x0f;
        if (lead == 0xe0) low = 0xa0;
        if (lead == 0xed) high = 0x9f;
    } else if (lead >= 0xf0 && lead <= 0xf4) {
        length = 4;
        character = lead & 0x07;
        if (lead == 0xf0) low = 0x90;
        if (lead == 0xf4) high = 0x8f;
    } else {
        return {replacement, 1, false};
    }
    for (std::size_t i = 1; i < length; ++i) {
        if (i == text.size() || byte(i) < low || byte(i) > high) return {replacement, i, false};
        character = character << 6 | (byte(i) & 0x3f);
        low = 0x80;
        high = 0xbf;
    }
    return {character, length, true};
}

// How many bytes at the start are ASCII, eight at a time.
std::size_t ascii_run(std::string_view text) {
    std::size_t i = 0;
    for (std::uint64_t word; i + sizeof word <= text.size(); i += sizeof word) {
        std::memcpy(&word, text.data() + i, sizeof word);
        if (word & 0x8080808080808080) break;
    }
    while (i < text.size() && static_cast<unsigned char>(text[i]) < 0x80) ++i;
    return i;
}

// How many bytes at the start are valid UTF-8.
std::size_t valid_run(std::string_view text) {
    std::size_t i = 0;
    while ((i += ascii_run(text.substr(i))) < text.size()) {
        const Sequence next = first_sequence(text.substr(i));
        if (!next.valid) break;
        i += next.length;
    }
    return i;
}

constexpr char lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }
constexpr char upper(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; }

bool is_visible(char32_t character) {
    if (character < 0x7f) return character >= 0x20;
    constexpr std::uint32_t invisible = U_GC_C_MASK | U_GC_Z_MASK;
    return !(U_MASK(u_charType(static_cast<UChar32>(character))) & invisible);
}

}  // namespace

char32_t take_character(std::string_view& rest) {
    const Sequence next = first_sequence(rest);
    rest.remove_prefix(next.length);
    return next.character;
}

void append_character(std::string& text, char32_t character) {
    if (character > 0x10ffff || (character >= 0xd800 && character <= 0xdfff)) character = replacement;
    auto put = [&](char32_t byte) { text += static_cast<char>(byte); };
    if (character < 0x80) {
        put(character);
    } else if (character < 0x800) {
        put(0xc0 | character >> 6);
        put(0x80 | (character & 0x3f));
    } else if (character < 0x10000) {
        put(0xe0 | character >> 12);
        put(0x80 | (character >> 6 & 0x3f));
        put(0x80 | (character & 0x3f));
    } else {
        put(0xf0 | character >> 18);
        put(0x80 | (character >> 12 & 0x3f));
        put(0x80 | (character >> 6 & 0x3f));
        put(0x80 | (character & 0x3f));
    }
}

bool is_white_space(char32_t c) {
    return (c >= 0x09 && c <= 0x0d) || c == 0x20 || c == 0x85 || c == 0xa0 || c == 0x1680 ||
           (c >= 0x2000 && c <= 0x200a) || c == 0x2028 || c == 0x2029 || c == 0x202f || c == 0x205f ||
           c == 0x3000;
}

bool is_alphanumeric(char32_t c) {
    if (c < 0x80) return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
    const auto character = static_cast<UChar32>(c);
    return u_hasBinaryProperty(character, UCHAR_ALPHABETIC) || (U_GET_GC_MASK(character) & U_GC_N_MASK);
}

std::string_view trim(std::string_view text) { return trim_end(trim_start(text)); }

std::string_view trim_start(std::string_view text) {
    while (!text.empty()) {
        const Sequence next = first_sequence(text);
        if (!is_white_space(next.character)) break;
        text.remove_prefix(next.length);
    }
    return text;
}

std::string_view trim_end(std::string_view text) {
    while (!text.empty()) {
        // White space has three bytes at most.
        std::size_t length = 1;
        while (length < 3 && length < text.size() && (text[text.size() - length] & 0xc0) == 0x80) ++length;
        const Sequence last = first_sequence(text.substr(text.size() - length));
        if (last.length != length || !is_white_space(last.character)) break;
        text.remove_suffix(length);
    }
    return text;
}

std::string lower_case(std::string_view text) {
    if (ascii_run(text) == text.size()) return ascii_lower(text);
    const std::string valid = lossy_utf8(text);
    std::string result;
    icu::StringByteSink<std::string> sink(&result);
    UErrorCode error = U_ZERO_ERROR;
    icu::CaseMap::utf8ToLower("", 0, valid, sink, nullptr, error);
    return U_SUCCESS(error) ? result : valid;
}

std::string lower_case_each(std::string_view text) {
    std::string result;
    result.reserve(text.size());
    while (!text.empty()) {
        const char32_t character = take_character(text);
        if (character < 0x80) {
            result += lower(static_cast<char>(character));
        } else if (character == 0x130) {
            result += "i\u0307";  // the one character whose lower case is two
        } else {
            append_character(result, static_cast<char32_t>(u_tolower(static_cast<UChar32>(character))));
        }
    }
    return result;
}

std::string ascii_lower(std::string_view text) {
    std::string result(text);
    std::ranges::transform(result, result.begin(), lower);
    return result;
}

std::string ascii_upper(std::string_view text) {
    std::string result(text);
    std::ranges::transform(result, result.begin(), upper);
    return result;
}

bool equals_ignoring_ascii_case(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, {}, lower, lower);
}

bool starts_with_ignoring_ascii_case(std::string_view text, std::string_view prefix) {
    return equals_ignoring_ascii_case(text.substr(0, prefix.size()), prefix);
}

bool ends_with_ignoring_ascii_case(std::string_view text, std::string_view suffix) {
    return text.size() >= suffix.size() &&
           equals_ignoring_ascii_case(text.substr(text.size() - suffix.size()), suffix);
}

void replace_all(std::string& text, std::string_view what, std::string_view with) {
    if (what.empty()) return;
    for (auto at = text.find(what); at != std::string::npos; at = text.find(what, at + with.size())) {
        text.replace(at, what.size(), with);
    }
}

bool is_valid_utf8(std::string_view text) { return valid_run(text) == text.size(); }

std::string lossy_utf8(std::string_view text) {
    std::string result;
    result.reserve(text.size());
    while (!text.empty()) {
        const std::size_t valid = valid_run(text);
        result += text.substr(0, valid);
        text.remove_prefix(valid);
        if (!text.empty()) append_character(result, take_character(text));
    }
    return result;
}

std::string decode_utf16le(ByteView bytes) {
    std::string result;
    result.reserve(bytes.size());
    auto unit = [&](std::size_t i) -> char32_t {
        return i + 1 < bytes.size() ? char32_t{bytes[i]} | char32_t{bytes[i + 1]} << 8 : replacement;
    };
    for (std::size_t i = 0; i < bytes.size(); i += 2) {
        char32_t character = unit(i);
        if (character >= 0xd800 && character <= 0xdbff && i + 2 < bytes.size()) {
            const char32_t low = unit(i + 2);
            if (low >= 0xdc00 && low <= 0xdfff) {
                character = 0x10000 + ((character - 0xd800) << 10 | (low - 0xdc00));
                i += 2;
            }
        }
        append_character(result, character);
    }
    return result;
}

std::string decode_latin1(ByteView bytes) {
    std::string result;
    result.reserve(bytes.size());
    for (std::uint8_t byte : bytes) append_character(result, byte);
    return result;
}

std::string path_text(const std::filesystem::path& path) { return lossy_utf8(path.native()); }

std::size_t count_characters(std::string_view text) {
    std::size_t count = 0;
    while (!text.empty()) {
        const std::size_t ascii = ascii_run(text);
        count += ascii;
        text.remove_prefix(ascii);
        if (text.empty()) break;
        take_character(text);
        ++count;
    }
    return count;
}

std::string_view first_bytes(std::string_view text, std::size_t max_count) {
    if (max_count >= text.size()) return text;
    // Only a sequence that began up to three bytes earlier can reach over the cut.
    std::size_t start = max_count;
    while (start > 0 && max_count - start < 3 && (text[start] & 0xc0) == 0x80) --start;
    const bool cut_apart = start + first_sequence(text.substr(start)).length > max_count;
    return text.substr(0, cut_apart ? start : max_count);
}

std::string_view first_characters(std::string_view text, std::size_t max_count) {
    std::string_view rest = text;
    while (max_count > 0 && !rest.empty()) {
        take_character(rest);
        --max_count;
    }
    return text.substr(0, text.size() - rest.size());
}

std::string three_letter_language(const std::string& tag) {
    const std::string letters = uloc_getISO3Language(tag.c_str());
    return letters.empty() ? tag : letters;
}

std::string quoted(std::string_view text) {
    std::string result = "\"";
    while (!text.empty()) {
        const Sequence next = first_sequence(text);
        const std::string_view bytes = text.substr(0, next.length);
        text.remove_prefix(next.length);
        if (!next.valid) {
            for (char byte : bytes) result += fmt::format("\\x{:02X}", static_cast<unsigned char>(byte));
            continue;
        }
        switch (next.character) {
            case '"': result += "\\\""; break;
            case '\\': result += "\\\\"; break;
            case '\n': result += "\\n"; break;
            case '\r': result += "\\r"; break;
            case '\t': result += "\\t"; break;
            case '\0': result += "\\0"; break;
            default:
                if (is_visible(next.character)) {
                    result += bytes;
                } else {
                    result += fmt::format("\\u{{{:x}}}", static_cast<std::uint32_t>(next.character));
                }
        }
    }
    return result += '"';
}

}  // namespace qv
