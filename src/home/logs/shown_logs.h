// The logs as the viewer sees them and passes them on: what is private reads "****".
//
// Everything here reads files, a hundred megabytes at worst. Call from threads that may wait.
#pragma once

#include <filesystem>
#include <optional>

#include "base/result.h"
#include "src/home/logs/log_tail.h"

namespace qv::home {

struct ShownMpvLog {
    bool own = false;       // the player chose the file; otherwise the viewer's own settings did
    bool withheld = false;  // a plugin's film may be in a file of the viewer's own, which is not read then
    LogTail tail;
};
// The end of what mpv logs: 256 KiB, and 1 MiB while verbose logging is on. Nothing when mpv does not log, or
// when the log cannot be read or made presentable.
std::optional<ShownMpvLog> show_mpv_log();

// The same of the player's own log. Fails with ErrorKind::not_found when this process writes none.
Result<LogTail> show_player_log();

// The log to open in another program: the player's own, or else mpv's. Nothing when there is none.
std::optional<std::filesystem::path> log_to_open();

}  // namespace qv::home
