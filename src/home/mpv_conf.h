// The viewer's own options for mpv: the file "mpv.conf" in the folder "config" of the data folder. All
// windows of a player share it.
//
// mpv never reads it. The interface does, and passes the options on when it starts the core. So a profile, as
// below "[night]", is left out unless "profile=night" names it: it is not for every film. mpv reads those in
// its own configuration folder, "mpv-home" (src/windows/playback/config_folder.h). The file is there from
// the first question on, with comments that explain it.
//
// Any thread may call this. Changes take turns, also those of several windows.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/result.h"

namespace qv::home {

// The two sides of "key=value", trimmed. As for mpv, "key" alone is "key=yes", and "no-key" is "key=no".
// Nothing for a comment and for what can be no option.
struct MpvConfLine {
    std::string_view key;
    std::string_view value;
};
std::optional<MpvConfLine> parse_mpv_conf_line(std::string_view line);

// "80 # as loud as the radio" is 80. "#ff0000" is a colour, and what stands in quotes is no comment. One
// begins with a blank and `sign`.
std::string_view without_trailing_comment(std::string_view value, std::string_view sign = "#");

struct MpvConf {
    std::filesystem::path file;
    // Names and values in the order of the file; a name may stand there more than once.
    std::vector<std::pair<std::string, std::string>> options;
};
Result<MpvConf> read_mpv_conf();

// Puts "key=value" in place of the last line that sets the key, or at the end, before the first profile. A
// line that says so already keeps its quotes and its comment. Without a value, every line that sets the key
// becomes a comment. A key or value with a line break or a NUL is refused, and so is a key that would not be
// read back.
Result<> set_mpv_conf_key(const std::string& key, const std::optional<std::string>& value);

}  // namespace qv::home
