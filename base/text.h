// The text rules that every library shares. Text is UTF-8 in std::string; nothing here depends on the
// user's language or locale.
//
// Two families, never to be mixed up: functions named ascii_ or ..._ascii_case know the letters A to Z
// alone and suit protocols, file extensions and keywords; the others follow Unicode and suit names that
// people write.
//
// Any bytes may be passed to any function. Bytes that are not valid UTF-8 count as one character
// U+FFFD for each sequence that lossy_utf8() would replace.
#pragma once

#include <cstddef>
#include <filesystem>
#include <string>
#include <string_view>

#include "base/bytes.h"

namespace qv {

// --- Characters -----------------------------------------------------------------------------------

// Takes the first character off a text that is not empty:
//     while (!rest.empty()) { char32_t c = take_character(rest); … }
char32_t take_character(std::string_view& rest);

// Appends a character in UTF-8. Surrogates and values above U+10FFFF become U+FFFD.
void append_character(std::string& text, char32_t character);

bool is_white_space(char32_t character);   // the property White_Space
bool is_alphanumeric(char32_t character);  // the property Alphabetic, or a number (Nd, Nl, No)

// --- White space ----------------------------------------------------------------------------------

// The text without the white space at its ends. The result points into the argument.
std::string_view trim(std::string_view text);
std::string_view trim_start(std::string_view text);
std::string_view trim_end(std::string_view text);

// --- Case -----------------------------------------------------------------------------------------

// The whole text in lower case by Unicode's full rules: "İ" becomes two characters, and a capital sigma
// at the end of a word becomes "ς".
std::string lower_case(std::string_view text);
// The same, each character on its own: every capital sigma becomes "σ".
std::string lower_case_each(std::string_view text);

constexpr bool is_ascii_digit(char c) { return c >= '0' && c <= '9'; }
constexpr bool is_ascii_letter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }

std::string ascii_lower(std::string_view text);
std::string ascii_upper(std::string_view text);
bool equals_ignoring_ascii_case(std::string_view a, std::string_view b);
bool starts_with_ignoring_ascii_case(std::string_view text, std::string_view prefix);
bool ends_with_ignoring_ascii_case(std::string_view text, std::string_view suffix);

// --- Encodings ------------------------------------------------------------------------------------

bool is_valid_utf8(std::string_view text);

// Valid UTF-8 stays as it is; each longest beginning of a character that breaks off, and each byte that
// can begin none, becomes one U+FFFD.
std::string lossy_utf8(std::string_view text);

// A unit without its partner, and an odd last byte, become U+FFFD. A byte-order mark is kept.
std::string decode_utf16le(ByteView bytes);
// Every byte is the character of the same number.
std::string decode_latin1(ByteView bytes);

// A path as people read it: lossy where its bytes are not UTF-8. Never open a file by this text.
std::string path_text(const std::filesystem::path& path);

// --- Length and cutting ---------------------------------------------------------------------------

std::size_t count_characters(std::string_view text);

// The longest beginning of the text that has at most so many bytes, or characters, and cuts none apart.
// The result points into the argument.
std::string_view first_bytes(std::string_view text, std::size_t max_count);
std::string_view first_characters(std::string_view text, std::size_t max_count);

// --- Changes --------------------------------------------------------------------------------------

// Puts `with` in the place of each `what`, which may be empty: then nothing changes.
void replace_all(std::string& text, std::string_view what, std::string_view with);

// --- Choices --------------------------------------------------------------------------------------

// Whether the text is one of the others:  is_one_of(scheme, "http", "https")
template <class... Others>
constexpr bool is_one_of(std::string_view text, const Others&... others) {
    return ((text == others) || ...);
}

// --- Languages ------------------------------------------------------------------------------------

// The three letters of ISO 639-2/T for a tag: "deu" for "de", "por" for "pt-BR". A tag that it does not know
// stays as it is.
std::string three_letter_language(const std::string& tag);

// --- Messages -------------------------------------------------------------------------------------

// The text in double quotes, on one line whatever it holds: `"a \"b\" c:\\d\n"`. Control and other
// invisible characters read \u{1b}, bytes that are not UTF-8 read \xFF. For a path pass path.native().
std::string quoted(std::string_view text);

}  // namespace qv
