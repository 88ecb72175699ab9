// The log that mpv writes, and the byte ranges of it that nobody may read.
//
// mpv logs to "mpv.log" in the folder "logs" of the cache folder, unless the viewer's own settings name
// another file. While one player logs there, the next one of the same data folder does in "logs/2", and so
// on. Two things get into a log that are not for everybody:
//
// While a plugin's film plays, addresses, headers and cookies that are not the viewer's to show:
//
//     QV_TRY(begin_private_log());           // before such a film is opened
//     note_mpv_log(file);                    // every new core: where it logs to, private from the first byte
//     mark_mpv_log_private(mpv_log_folder());  // after the core's end: what is private reads "****" now
//
// The file "mpv.private-from" beside the log holds the offset from which it is private, so that a crash in
// between leaves nothing open: the next run settles it before it shows or moves the log.
//
// And what the viewer keeps to himself:
//
//     set_privacy_rule(is_private);            // at start-up
//     hide_in_mpv_logs_if_private(source);     // as soon as mpv opens a film
//     mark_mpv_log_private(mpv_log_folder());  // masks everything that mpv logged of the private ones
//
// The file "mpv.private-film" lets the next run know of a crash in between, and the log is deleted then.
//
// Any thread may call any of this.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string>

#include "base/result.h"
#include "platform/locked.h"
#include "src/home/logs/log_masking.h"

namespace qv::home {

std::filesystem::path mpv_log_folder();

// Makes the first such folder that no running player holds this process's own, until it ends. Deletes the
// logs in all further folders that nobody holds, and its own of a run that crashed after it had opened a
// private film: which films were private then is not known any more. To be called at the start, before
// anything else here.
void claim_mpv_log_folder();

// Prepares for a new log: the last run's becomes "mpv.prev.log", or is deleted when something private may
// be left in it. Only the first call of a process does anything.
void rotate_mpv_log();

// From now on, what mpv logs is private until the core ends, and again for every later core of this process.
// Fails when the mark cannot be written.
Result<> begin_private_log();

// Masks what an earlier run left private, unless this process has done so already.
void settle_private_mpv_log();

// Until there is a rule, no film is private. The player's is in src/commands/player/log_privacy.h.
void set_privacy_rule(PrivacyRule is_private);
PrivacyRule privacy_rule();
// By the rule. For a film that mpv is about to open.
void hide_in_mpv_logs_if_private(const std::string& source);
// Masks a film in this run's log, whatever the rule says.
void hide_in_mpv_logs(const std::string& source);
// For a film that may have become private since it was opened: the log is deleted after a crash.
void note_private_film();
// For what mpv reads without playing it. Asks no disk.
void note_name(const std::string& source);

// Keeps where a new core logs to; nothing or an empty text when it does not.
void note_mpv_log(const std::optional<std::string>& file);
// The file that the present core logs to, or the last one did. Hold it while reading that file: a new core
// waits.
platform::Locked<std::optional<std::filesystem::path>>& current_mpv_log_file();

// Its name says the opposite of what it does: it masks everything private in the log in the folder, and ends
// the private range. False when that failed; it stays private then.
bool mark_mpv_log_private(const std::filesystem::path& folder);

// The same for a core that is left behind, since it does not end, and may still log: nothing that it writes
// from now on reaches the log. A log that cannot be masked is deleted.
void seal_mpv_log();

// Whether a private range is open.
bool is_log_private(const std::filesystem::path& folder);

// Overwrites everything private in the log itself, and returns the length up to which that was done; nothing
// without a log. To be asked only while the log is private: without the marker all of it counts as such.
// Every occurrence of one of the `terms` is private too, wherever it stands, unless it is shorter than 4
// bytes.
Result<std::optional<std::uint64_t>> blank_mpv_log(const std::filesystem::path& folder,
                                                   std::span<const std::string> terms = {});

// Masks in any log file what it reveals of private films. A missing file is fine. Of these `names` every
// occurrence is masked, whatever words follow it.
Result<> hide_private_films(const std::filesystem::path& log, std::span<const std::string> names = {});
// The same in lines that are about to be written anywhere.
void hide_private_films_in(std::string& lines);
// For when the viewer hides something: masks it in the player's own log, and deletes the logs of the run
// before, which may name films that were moved since.
void hide_private_films_in_kept_logs(std::span<const std::string> names);

// Looks in a log for what it reveals of private films. Fails when it could not find everything: mpv begins
// each line of a name anew, so a name is found only if its first line tells that it is private.
Result<PrivateFilmFinder> private_film_finder();

// Whether the player chose this file for mpv's log; otherwise the viewer's own settings did.
bool is_own_mpv_log(const std::filesystem::path& file);

}  // namespace qv::home
