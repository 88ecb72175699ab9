// What an ffmpeg program can write.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace qv::media {

struct FfmpegCapabilities {
    std::vector<std::string> encoders;
    std::vector<std::string> muxers;
};

// Runs ffmpeg with "-encoders" or "-muxers" and returns the names of its table; none after any failure.
std::vector<std::string> list_ffmpeg_capabilities(const std::filesystem::path& ffmpeg, std::string flag);

}  // namespace qv::media
