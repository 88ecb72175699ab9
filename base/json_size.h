// What a JSON text would cost, before it is read. Two bytes of text can become a value of 40 bytes, so a cap
// on the bytes of a stranger's text is a loose one on memory.
#pragma once

#include <cstddef>
#include <string_view>

namespace qv {

// How many values a JSON text holds, without building them; an empty array or object counts twice.
std::size_t count_json_values(std::string_view text);

}  // namespace qv
