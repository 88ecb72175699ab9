// Where the ffmpeg program is. PATH is never searched. Any thread; nothing is cached.
#pragma once

#include <filesystem>
#include <optional>

namespace qv::media {

// The first of these that is a file, links followed: QVUI_FFMPEG; "ffmpeg.exe" or "ffmpeg" beside the player,
// in its "../Helpers", in "../ffmpeg-macos/bin" of MPV_LIB_DIR, in MPV_LIB_DIR; the system's own.
std::optional<std::filesystem::path> locate_ffmpeg_exe(
    const std::filesystem::path& system_ffmpeg = "/usr/bin/ffmpeg");

}  // namespace qv::media
