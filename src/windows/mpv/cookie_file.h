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

// For plain http through a proxy, FFmpeg compares a cookie's path with the whole address. So each line of a
// Netscape cookie file that is not secure gets a twin whose path is the beginning of such an address.
std::string add_proxy_twins(std::string_view cookies);

}  // namespace qv::windows
