// The format of LevelDB's write-ahead logs and of its MANIFEST (LevelDB's doc/log_format.md), as far as it
// takes to tell a damaged file from one whose last write was torn. The library cannot: it passes over a
// record with a damaged length, and over all behind it, without a word.
#pragma once

#include <cstddef>
#include <optional>
#include <string_view>

namespace qv::system {

// How many bytes at the start are whole records. That is less than all when the last record is cut off or
// ends in zeros, as after a crash. Nothing when the file is damaged in any other way.
std::optional<std::size_t> intact_log_size(std::string_view log);

}  // namespace qv::system
