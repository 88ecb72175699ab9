#include "src/media/fonts/font_names.h"

#include <algorithm>
#include <cstdint>
#include <optional>

#include "base/text.h"

namespace qv::media {

namespace {

constexpr std::size_t max_fonts = 64;
constexpr std::size_t longest_name_table = 1024 * 1024;

// Numbers in font files have their highest byte first. Nothing for an offset outside of the bytes.
std::size_t number_at(ByteView bytes, std::size_t at, std::size_t size) {
    std::size_t number = 0;
    for (std::uint8_t byte : bytes.subspan(at, size)) number = number << 8 | byte;
    return number;
}

std::optional<Bytes> read_exactly(const platform::File& file, std::uint64_t at, std::size_t size) {
    Bytes bytes(size);
    const auto count = file.read_at(at, bytes);
    if (!count || *count < size) return std::nullopt;
    return bytes;
}

std::optional<std::string> decode_utf16be(ByteView bytes) {
    std::string text;
    for (std::size_t i = 0; i + 1 < bytes.size(); i += 2) {
        auto unit = static_cast<char32_t>(number_at(bytes, i, 2));
        if (unit >= 0xD800 && unit < 0xE000) {
            if (unit >= 0xDC00 || i + 3 >= bytes.size()) return std::nullopt;
            const auto second = static_cast<char32_t>(number_at(bytes, i += 2, 2));
            if (second < 0xDC00 || second >= 0xE000) return std::nullopt;
            unit = 0x10000 + ((unit - 0xD800) << 10) + (second - 0xDC00);
        }
        append_character(text, unit);
    }
    return text;
}

struct Name {
    std::string text;
    int rank;  // lower is better
};

// Reads the family name in one record of the table "name", unless it is longer than `left`, the bytes that
// may still be decoded: in a hostile font all records name the same long string.
std::optional<Name> family_name(ByteView table, std::size_t record, std::size_t strings, std::size_t& left) {
    const std::size_t platform = number_at(table, record, 2);
    const std::size_t encoding = number_at(table, record + 2, 2);
    const std::size_t language = number_at(table, record + 4, 2);
    const std::size_t kind = number_at(table, record + 6, 2);
    const std::size_t length = number_at(table, record + 8, 2);
    const std::size_t begin = strings + number_at(table, record + 10, 2);
    if (kind != 1 || begin + length > table.size() || length > left) return std::nullopt;
    left -= length;
    const ByteView bytes = table.subspan(begin, length);

    std::optional<std::string> text;
    int rank = 3;
    if (platform == 0 || platform == 3) {
        text = decode_utf16be(bytes);
        rank = platform == 0 ? 2 : language == 0x0409 ? 0 : 1;  // English of the United States
    } else if (platform == 1 && encoding == 0) {
        if (std::ranges::all_of(bytes, [](std::uint8_t byte) { return byte < 0x80; })) text = bytes.text();
    }
    if (!text || trim(*text).empty()) return std::nullopt;
    return Name{std::string(trim(*text)), rank};
}

std::optional<Bytes> read_name_table(const platform::File& file, std::uint64_t font) {
    const auto head = read_exactly(file, font, 12);
    if (!head) return std::nullopt;
    const auto tables = read_exactly(file, font + 12, 16 * number_at(*head, 4, 2));
    if (!tables) return std::nullopt;
    for (std::size_t at = 0; at < tables->size(); at += 16) {
        if (ByteView(*tables).text().substr(at, 4) != "name") continue;
        const std::size_t length = number_at(*tables, at + 12, 4);
        if (length > longest_name_table) return std::nullopt;
        return read_exactly(file, number_at(*tables, at + 8, 4), length);
    }
    return std::nullopt;
}

std::optional<std::string> best_family_name(ByteView table) {
    if (table.size() < 6) return std::nullopt;
    const std::size_t records = number_at(table, 2, 2);
    const std::size_t strings = number_at(table, 4, 2);
    std::size_t left = longest_name_table;
    std::optional<Name> best;
    for (std::size_t i = 0; i < records && 6 + 12 * (i + 1) <= table.size(); ++i) {
        auto name = family_name(table, 6 + 12 * i, strings, left);
        if (name && (!best || name->rank < best->rank)) best = std::move(name);
    }
    if (!best) return std::nullopt;
    return std::move(best->text);
}

// Where the fonts of the file begin.
std::vector<std::uint64_t> find_fonts(const platform::File& file) {
    const auto head = read_exactly(file, 0, 12);
    if (!head) return {};
    if (!ByteView(*head).text().starts_with("ttcf")) return {0};
    const auto offsets = read_exactly(file, 12, 4 * std::min(number_at(*head, 8, 4), max_fonts));
    if (!offsets) return {};
    std::vector<std::uint64_t> fonts;
    for (std::size_t at = 0; at < offsets->size(); at += 4) fonts.push_back(number_at(*offsets, at, 4));
    return fonts;
}

}  // namespace

std::vector<std::string> read_font_family_names(const platform::File& file) {
    std::vector<std::string> names;
    for (std::uint64_t font : find_fonts(file)) {
        const auto table = read_name_table(file, font);
        if (!table) continue;
        auto name = best_family_name(*table);
        if (name && std::ranges::find(names, *name) == names.end()) names.push_back(*std::move(name));
    }
    return names;
}

}  // namespace qv::media
