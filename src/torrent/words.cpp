#include "src/torrent/words.h"

#include "base/text.h"

namespace qv::torrent {

std::string_view take_word(std::string_view& rest) {
    const std::string_view start = trim_start(rest);
    rest = start;
    for (std::string_view ahead = rest; !ahead.empty() && !is_white_space(take_character(ahead));)
        rest = ahead;
    return start.substr(0, start.size() - rest.size());
}

std::string collapse_white_space(std::string_view text) {
    std::string joined;
    for (auto word = take_word(text); !word.empty(); word = take_word(text)) {
        if (!joined.empty()) joined += ' ';
        joined += word;
    }
    return joined;
}

}  // namespace qv::torrent
