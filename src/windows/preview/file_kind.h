// Which sources have previews, and the kinds of file by which their cost is remembered.
#pragma once

#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "base/result.h"
#include "src/windows/mpv/mpv.h"

namespace qv::windows {

enum class PreviewSource : std::uint8_t { file, link };

// Refuses all else, also the streams of the player's own torrents. Asks the disk, and waits a
// second at most.
Result<PreviewSource> classify_preview_source(const std::string& source);

// The address by which mpv reads what is there by now of a file that is still being written, as downloads and
// recordings are. At the present end of the file itself it would wait for more, and each later seek with it.
// Asks the disk, too.
std::optional<std::string> address_of_growing_file(const std::string& source);

// The 90th percentile of the distances between keyframes; nothing with fewer than three.
std::optional<double> typical_keyframe_gap(std::vector<double> times);
// The same of a file's index. Blocks until `cancel` is requested, also while the disk is silent.
std::optional<double> read_keyframe_gap(const std::string& path, const std::stop_token& cancel);

struct VideoFormat {
    std::string codec;
    std::int64_t width = 0;
    std::int64_t height = 0;
    std::string pixel_format;
    double frame_rate = 0;
};
VideoFormat video_format_of(const Mpv& core);

// Such as "hevc 2160p 10-bit hfr sparse"; nothing without a video.
std::optional<std::string> file_kind(const VideoFormat& video, std::optional<double> keyframe_gap);

}  // namespace qv::windows
