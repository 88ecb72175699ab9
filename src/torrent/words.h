// Text taken apart at Unicode white space.
#pragma once

#include <string>
#include <string_view>

namespace qv::torrent {

// Takes the next word off the text. Empty when there is none.
std::string_view take_word(std::string_view& rest);

// The words joined by single blanks.
std::string collapse_white_space(std::string_view text);

}  // namespace qv::torrent
