#include "base/json_size.h"

namespace qv {

std::size_t count_json_values(std::string_view text) {
    std::size_t count = 1;
    bool in_string = false;
    for (std::size_t at = 0; at < text.size(); ++at) {
        const char c = text[at];
        if (c == '"') {
            in_string = !in_string;
        } else if (c == '\\') {
            ++at;
        } else if (!in_string && (c == ',' || c == '[' || c == '{')) {
            ++count;
        }
    }
    return count;
}

}  // namespace qv
