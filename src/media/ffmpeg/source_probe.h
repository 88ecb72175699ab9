// What a conversion must know of its source.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "base/result.h"

namespace qv::media {

struct SourceProbe {
    std::optional<std::string> audio_codec;  // by FFmpeg's name; nothing when there is no such track
    std::uint32_t audio_channels = 0;
    std::uint64_t video_index = 0;  // among all streams
    double frame_rate = 0;          // on average; 0 when unknown
    double duration = 0;            // of the picture, in seconds; 0 when unknown or plainly wrong
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    int bit_depth = 8;
    bool hdr = false;        // PQ or HLG
    double video_delay = 0;  // seconds from the start of the file to the first frame
    // What ffmpeg takes for the frame rate, by the film's first seconds alone; 0 when unknown.
    double guessed_frame_rate = 0;
    // In MPEG-TS, ffmpeg seeks to any frame and shows nothing before the next keyframe.
    bool seeks_between_keyframes = false;
};

// `audio_index` counts the audio streams alone. Blocks. Fails with "unreadable" or "no_video"; a cover
// picture is no video.
Result<SourceProbe> probe_conversion_source(const std::filesystem::path& source, std::uint64_t audio_index);

}  // namespace qv::media
