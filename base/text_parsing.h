// Taking UTF-8 text apart. Every view that is returned points into the argument.
//
// The take_ functions shorten `rest` by what they have read:
//     while (!rest.empty()) { const std::string_view line = take_until(rest, '\n'); … }
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace qv {

// What stands before the first separator, which is dropped. The whole text when it has none.
std::string_view take_until(std::string_view& rest, char separator);

// The next line without its "\n" or "\r\n". The last one needs neither.
std::string_view take_line(std::string_view& rest);

// Some editors, above all on Windows, put it at the start of a text in UTF-8.
inline constexpr std::string_view byte_order_mark = "\xef\xbb\xbf";

// The next word between Unicode white space. Empty when there is none.
std::string_view take_word(std::string_view& rest);

// Whether the text begins with the prefix. If not, it stays as it is.
bool take_prefix(std::string_view& rest, std::string_view prefix);

// One part more than there are separators, empty ones included.
std::vector<std::string_view> split(std::string_view text, char separator);

// The words joined by single blanks.
std::string collapse_white_space(std::string_view text);

std::string_view without_trailing_slashes(std::string_view text);

}  // namespace qv
