// The end of a log, as much as a person wants to see of it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "platform/open_file.h"

namespace qv::home {

struct LogTail {
    std::string text;         // whole lines, valid UTF-8
    std::uint64_t begin = 0;  // where in the log they begin
    std::uint64_t total = 0;  // the length of the whole log in bytes
};

// The last `max_bytes` bytes of the log's first `total` ones, without the line that they cut apart. Nothing
// when the file cannot be read.
std::optional<LogTail> read_file_tail(const platform::File& log, std::uint64_t total,
                                      std::uint64_t max_bytes);

}  // namespace qv::home
