// Cookies that the interface gives mpv as "cookies-file=hex://…".
//
// mpv ignores such a value, so it becomes the path of a file in memory; the cookies never reach the disk. The
// newest 64 files are kept. Any thread.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace qv::windows {

// The value to hand mpv for an option or property. All others stay as they are.
Result<std::string> with_cookie_file(std::string_view name, std::string value);

// The same in the words of the commands "set" and "loadfile".
Result<> use_cookie_files(std::vector<std::string>& words);

}  // namespace qv::windows
