// Copies of yt-dlp, the program by which mpv plays web videos: finding one, running it, putting one in place.
// The "managed" copy is the one in the data folder, which the player installs and updates for all windows.
//
// Everything that asks the disk or runs a program blocks; any thread. A run has no timeout and outlives the
// player, so that an update is never cut in the middle.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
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

// To be held while the managed copy is changed. All windows share it, and yt-dlp's own update takes the file
// away for a moment: of two at once, one fails or both lose it. Fails with "busy" while another window has
// it.
Result<platform::FileLock> lock_managed_copy(const std::filesystem::path& managed_copy);

// What the program prints for "--version"; nothing when it fails or prints nothing.
std::optional<std::string> read_tool_version(const std::filesystem::path& program);

// Lets the managed copy update itself and returns its version. Nothing when the copy no longer runs. The lock
// lasts until the update has ended, also when the player ends before.
Result<std::optional<std::string>> self_update_ytdlp(const std::filesystem::path& managed_copy,
                                                     const std::shared_ptr<const platform::FileLock>& lock);

// Writes the program beside `target`, and moves it there once it has printed its version, which is returned.
// `number` is new for each call of a process. A failure leaves the target as it was. What a player that was
// ended in the middle has left goes with the next call.
Result<std::string> stage_ytdlp_download(const std::filesystem::path& target, const Bytes& program,
                                         std::uint64_t number);

}  // namespace qv::catalog
