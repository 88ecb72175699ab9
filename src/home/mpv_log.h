// The log that mpv writes, and the stretches of it that nobody may read.
//
// mpv logs to "mpv.log" in the folder "logs" of the cache folder, unless the viewer's own settings name
// another file. While a plugin's film plays, addresses, headers and cookies get into it that are not the
// viewer's to show:
//
//     begin_private_log();                  // before such a film is opened
//     note_mpv_log(file);                   // every core: where it logs to; private from its first byte by
//     then settle_private_log(mpv_log_folder()); // after the core's end: what is private reads "****" now
//
// The file "mpv.private-from" beside the log holds the offset from which it is private, so that a crash in
// between leaves nothing open: the next run settles it before it shows or moves the log.
//
// Any thread may call any of this.
#pragma once

#include <filesystem>
#include <optional>
#include <span>
#include <string>

#include "base/result.h"
#include "platform/locked.h"

namespace qv::home {

std::filesystem::path mpv_log_folder();

// Makes room for a new log: the last run's becomes "mpv.prev.log", or is deleted when its private stretch
// cannot be settled. Only the first call of a process does anything.
void rotate_mpv_log();

// From now on, what mpv logs is private until the core ends, and again for every later core of this process.
void begin_private_log();

// Keeps where a new core logs to; nothing or an empty text when it does not.
void note_mpv_log(const std::optional<std::string>& file);
// The file that the present core logs to, or the last one did. Hold it while reading that file: a new core
// waits.
platform::Locked<std::optional<std::filesystem::path>>& current_mpv_log();

// Masks the private stretch of the log in the folder and ends it. False when that failed; it stays private
// then.
bool settle_private_log(const std::filesystem::path& folder);

// Overwrites everything private in the log itself and gives the whole text as it is then. To be asked only
// while the log is private: without the marker all of it counts as such. Every occurrence of one of the
// `terms` is private too, wherever it stands, unless it is shorter than 4 bytes. Nothing without a log.
Result<std::optional<std::string>> read_mpv_log(const std::filesystem::path& folder,
                                                std::span<const std::string> terms = {});

// Whether the player chose this file for mpv's log; otherwise the viewer's own settings did.
bool is_own_mpv_log(const std::filesystem::path& file);

}  // namespace qv::home
