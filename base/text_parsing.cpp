#include "base/text_parsing.h"

#include <algorithm>

#include "base/text.h"

namespace qv {

std::string_view take_until(std::string_view& rest, char separator) {
    const std::string_view taken = rest.substr(0, rest.find(separator));
    rest.remove_prefix(std::min(taken.size() + 1, rest.size()));
    return taken;
}

std::string_view take_line(std::string_view& rest) {
    const std::size_t size = rest.size();
    std::string_view line = take_until(rest, '\n');
    if (line.size() < size && line.ends_with('\r')) line.remove_suffix(1);
    return line;
}

std::string_view take_word(std::string_view& rest) {
    const std::string_view start = trim_start(rest);
    rest = start;
    for (std::string_view ahead = rest; !ahead.empty() && !is_white_space(take_character(ahead));)
        rest = ahead;
    return start.substr(0, start.size() - rest.size());
}

bool take_prefix(std::string_view& rest, std::string_view prefix) {
    if (!rest.starts_with(prefix)) return false;
    rest.remove_prefix(prefix.size());
    return true;
}

std::vector<std::string_view> split(std::string_view text, char separator) {
    std::vector<std::string_view> parts;
    for (std::size_t begin = 0; begin <= text.size(); begin += parts.back().size() + 1)
        parts.push_back(text.substr(begin, text.find(separator, begin) - begin));
    return parts;
}

std::string collapse_white_space(std::string_view text) {
    std::string joined;
    for (auto word = take_word(text); !word.empty(); word = take_word(text)) {
        if (!joined.empty()) joined += ' ';
        joined += word;
    }
    return joined;
}

std::string_view without_trailing_slashes(std::string_view text) {
    while (text.ends_with('/')) text.remove_suffix(1);
    return text;
}

}  // namespace qv
