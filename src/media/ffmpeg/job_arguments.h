// What a conversion makes of its source, the files that it writes, and the ffmpeg arguments of one run.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "src/media/ffmpeg/ffmpeg_child.h"
#include "src/media/ffmpeg/h264_encoder.h"

namespace qv::media {

inline constexpr int segment_seconds = 4;
inline constexpr std::string_view stream_file_name = "stream.ts";

enum class AudioMode : std::uint8_t {
    none,
    automatic,  // copied by a run from the start, else encoded to the same kind
    encoded,    // as `audio` says
};

struct AudioEncoding {
    std::string codec;
    std::uint32_t channels = 0;
    std::uint32_t kbps = 0;
    bool downmix = false;  // from 5.1, by stereo_downmix_filter
};

struct JobSettings {
    std::filesystem::path ffmpeg_path;
    std::filesystem::path input_path;
    std::filesystem::path output_dir;  // the job's own
    bool single_file = false;          // one growing "stream.ts" in place of HLS segments
    double start_offset = 0;           // where a single file begins in the source
    double total_duration = 0;
    std::uint64_t segment_count = 0;
    std::uint64_t size_limit = 0;  // of the folder

    std::uint64_t video_stream = 0;  // among all streams
    H264Encoder encoder = H264Encoder::x264;
    std::string h264_level;
    std::uint32_t video_kbps = 0;
    std::uint32_t gop = 0;
    std::uint32_t frame_step = 1;  // keeps one frame in so many
    double frame_rate = 0;         // of the output; 0 leaves it to ffmpeg
    // The seconds from one frame to the next, when segments do not begin with a frame's own time; else 0.
    double unaligned_frame_period = 0;
    bool seeks_between_keyframes = false;  // as SourceProbe says

    std::uint64_t audio_stream = 0;  // among the audio streams
    std::optional<std::string> source_audio_codec;
    std::uint32_t source_channels = 0;
    AudioMode audio_mode = AudioMode::none;
    AudioEncoding audio;
};

// How a run that begins at `start_s` encodes the sound; nothing when it copies it, or there is none.
std::optional<AudioEncoding> audio_encoding(const JobSettings& job, double start_s);

// For an ffmpeg that runs in the output folder. It converts up to `end_segment`, or to the film's end when
// that is `segment_count`. The end may come later than the film says: a single file holds all there is, and
// segments go on for a little, so that job_lacks_film_end can tell.
FfmpegArguments job_arguments(const JobSettings& job, double start_s, std::uint64_t start_segment,
                              std::uint64_t end_segment);

// "seg00007.ts". A segment has this name only once it is complete.
std::string segment_name(std::uint64_t segment);
// The number in exactly such a name.
std::optional<std::uint64_t> segment_number(std::string_view name);

bool job_segment_exists(const std::filesystem::path& output_dir, std::uint64_t segment);
// Whether a run has found that the film goes on for over half a second after the announced segments.
bool job_lacks_film_end(const JobSettings& job);
// The length of "stream.ts"; 0 when it is not there.
std::uint64_t job_stream_length(const std::filesystem::path& output_dir);

}  // namespace qv::media
