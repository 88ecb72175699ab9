// Copies of yt-dlp, the program by which mpv plays web videos: finding one, running it, putting one in place.
// The "managed" copy is the one in the data folder, which the player installs and updates for all windows.
//
// Everything that asks the disk or runs a program blocks; any thread. A run ends with the player, and after
// an hour at most. Until a new copy has printed its version, the managed one stays as it is.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "base/bytes.h"
#include "base/json_record.h"
#include "base/result.h"
#include "platform/file_lock.h"

namespace qv::catalog {

// Where the managed copy belongs.
std::filesystem::path ytdlp_exe_path(const std::filesystem::path& data_folder);

struct YtdlpStatus {
    std::optional<std::string> path;
    bool managed = false;
    std::optional<std::string> version;  // never set: reading it would start the program

    static constexpr JsonField json[] = {
        json_field<&YtdlpStatus::path>("path"),
        json_field<&YtdlpStatus::managed>("managed"),
        json_field<&YtdlpStatus::version>("version"),
    };
};

// The managed copy, else the first on PATH or in the user's own folders of programs. Never one that is found
// by way of the current folder, where a download may have put it.
YtdlpStatus ytdlp_status(const std::filesystem::path& managed_copy);

// To be held while a new managed copy is made: one for all windows is enough. Fails with "busy" while another
// window has it.
Result<platform::FileLock> lock_managed_copy(const std::filesystem::path& managed_copy);

// Deletes the unfinished copies of players that ended in the middle of an installation or update.
void remove_abandoned_copies(const std::filesystem::path& managed_copy);

// What the program prints for "--version"; nothing when it fails or prints nothing.
std::optional<std::string> read_tool_version(const std::filesystem::path& program);

// Both make the new copy beside the managed one, and move it there once it has printed its version, which is
// returned. `number` is new for each call of a process. A failure leaves the managed copy as it was.

// Lets a copy of the managed one update itself. Nothing when that does not run any more.
Result<std::optional<std::string>> self_update_ytdlp(const std::filesystem::path& managed_copy,
                                                     std::uint64_t number);
Result<std::string> stage_ytdlp_download(const std::filesystem::path& target, const Bytes& program,
                                         std::uint64_t number);

}  // namespace qv::catalog
