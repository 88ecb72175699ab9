#include "src/media/ffmpeg/job_arguments.h"

#include <fmt/format.h>

#include <algorithm>
#include <vector>

#include "base/numbers.h"
#include "platform/files.h"

namespace qv::media {

namespace {

constexpr std::uint64_t segments_beyond_end = 2;
constexpr double end_tolerance = 0.5;        // in seconds
constexpr double longest_keyframe_gap = 12;  // in seconds, of nearly all films

std::string seconds_text(double seconds) { return fmt::format("{:.3f}", seconds); }

// Where the announced segments end. What a film holds beyond the end that it states is converted until there.
double announced_end(const JobSettings& job) {
    return std::max(job.total_duration, static_cast<double>(job.segment_count * segment_seconds));
}

// How much earlier than `start_s` ffmpeg must begin to read, so that it has a keyframe by then.
double lead_in(const JobSettings& job, double start_s) {
    return job.seeks_between_keyframes ? std::min(start_s, longest_keyframe_gap) : 0;
}

std::string video_filters(const JobSettings& job, double start_s, bool looks_beyond_end) {
    std::string filters;
    if (const double lead = lead_in(job, start_s); lead > 0)
        filters = fmt::format("trim=start={0:.3f},setpts=PTS-{0:.3f}/TB,", lead);
    filters += "bwdif=mode=send_frame:deint=interlaced,";
    if (job.frame_step >= 2) filters += fmt::format("framestep={},", job.frame_step);
    // A first frame that comes over half a period after the run's start would be shown twice, and push the
    // last frame before the next run's segment out. So it is moved to the start, by one period at most.
    if (job.unaligned_frame_period > 0)
        filters += fmt::format("setpts='PTS-min(STARTPTS,{:.6f}/TB)',", job.unaligned_frame_period);
    // One picture from after the announced end is enough for job_lacks_film_end: it is shown no earlier than
    // in the middle of the last segment. The output's length would not tell, for ffmpeg may repeat a film's
    // last picture for seconds.
    if (looks_beyond_end) {
        const double middle = static_cast<double>(job.segment_count + segments_beyond_end) - 0.5;
        filters +=
            fmt::format("setpts='if(gt(T,{:.3f}),max(PTS,{:.3f}/TB),PTS)',",
                        announced_end(job) + end_tolerance - start_s, middle * segment_seconds - start_s);
    }
    return filters + "scale=trunc(iw/2)*2:trunc(ih/2)*2,format=nv12";
}

FfmpegArguments audio_arguments(const JobSettings& job, double start_s, bool looks_beyond_end) {
    if (job.audio_mode == AudioMode::none) return {};
    const auto audio = audio_encoding(job, start_s);
    // Without what an MP4 film holds of the sound before its start: encoding leaves that out by itself.
    if (!audio) return {"-c:a", "copy", "-copypriorss:a", "0"};
    FfmpegArguments arguments{"-c:a", audio->codec, "-b:a", fmt::format("{}k", audio->kbps)};
    if (!audio->downmix) append(arguments, {"-ac", std::to_string(audio->channels)});
    std::vector<std::string> filters;
    if (const double lead = lead_in(job, start_s); lead > 0)
        filters.push_back(fmt::format("atrim=start={0:.3f},asetpts=PTS-{0:.3f}/TB", lead));
    filters.emplace_back(joined_sound_filter);
    if (audio->downmix) filters.emplace_back(stereo_downmix_filter);
    // The run looks for pictures there. Sound would only lengthen the last segment.
    if (looks_beyond_end) filters.push_back("atrim=duration=" + seconds_text(announced_end(job) - start_s));
    append(arguments, {"-af", fmt::format("{}", fmt::join(filters, ","))});
    return arguments;
}

FfmpegArguments output_arguments(const JobSettings& job, double start_s, std::uint64_t start_segment) {
    if (job.single_file) return {"-f", "mpegts", output_argument(job.output_dir, stream_file_name)};
    FfmpegArguments arguments{"-f", "hls", "-hls_time", std::to_string(segment_seconds), "-hls_list_size",
                              "0"};
    append(arguments, {"-hls_flags", "temp_file+independent_segments"});
    append(arguments, {"-start_number", std::to_string(start_segment)});
    if (start_s > 0) append(arguments, {"-output_ts_offset", seconds_text(start_s)});
    append(arguments, {"-hls_segment_filename", output_argument(job.output_dir, "seg%05d.ts")});
    arguments.push_back(output_argument(job.output_dir, "ffmpeg.m3u8"));
    return arguments;
}

}  // namespace

std::optional<AudioEncoding> audio_encoding(const JobSettings& job, double start_s) {
    if (job.audio_mode == AudioMode::encoded) return job.audio;
    if (job.audio_mode == AudioMode::none || start_s <= 0) return std::nullopt;

    const bool ac3 = job.source_audio_codec == "ac3" || job.source_audio_codec == "eac3";
    const bool channels_known = job.source_audio_codec && job.source_channels > 0;
    const std::uint32_t channels = channels_known ? std::min(job.source_channels, 6u) : 2;
    const std::uint32_t surround_kbps = ac3 ? 448 : 384;
    return AudioEncoding{ac3 ? "ac3" : "aac", channels, channels >= 3 ? surround_kbps : 192};
}

FfmpegArguments job_arguments(const JobSettings& job, double start_s, std::uint64_t start_segment,
                              std::uint64_t end_segment) {
    FfmpegArguments arguments{"-y", "-hide_banner", "-loglevel", "error", "-nostats", "-nostdin"};
    append(arguments, {"-progress", "pipe:1"});
    // The job looks for dropped frames there, and in the usual half second ffmpeg drops hundreds.
    if (job.single_file) append(arguments, {"-stats_period", "0.01"});
    if (start_s > 0) append(arguments, {"-ss", seconds_text(start_s - lead_in(job, start_s))});
    append(arguments, {"-i", job.input_path, "-map", fmt::format("0:{}", job.video_stream)});
    if (job.audio_mode != AudioMode::none)
        append(arguments, {"-map", fmt::format("0:a:{}?", job.audio_stream)});
    arguments.push_back("-sn");
    const bool looks_beyond_end = !job.single_file && end_segment >= job.segment_count;
    if (looks_beyond_end) end_segment += segments_beyond_end;
    if (!job.single_file) {
        const auto length_s = static_cast<double>((end_segment - start_segment) * segment_seconds);
        append(arguments, {"-t", seconds_text(length_s)});
    }
    append(arguments, {"-vf", video_filters(job, start_s, looks_beyond_end)});
    append(arguments, hardware_encoder_args(job.encoder, job.video_kbps, job.h264_level));
    if (job.frame_rate > 0) append(arguments, {"-r", fmt::format("{:.3f}", job.frame_rate)});
    append(arguments, {"-g", std::to_string(job.gop)});
    append(arguments, {"-force_key_frames", fmt::format("expr:gte(t,n_forced*{})", segment_seconds)});
    append(arguments, audio_arguments(job, start_s, looks_beyond_end));
    append(arguments, output_arguments(job, start_s, start_segment));
    return arguments;
}

std::string segment_name(std::uint64_t segment) { return fmt::format("seg{:05}.ts", segment); }

std::optional<std::uint64_t> segment_number(std::string_view name) {
    if (!name.starts_with("seg")) return std::nullopt;
    const std::string_view rest = name.substr(3);
    const auto number = parse_number<std::uint64_t>(rest.substr(0, rest.find('.')));
    return number && segment_name(*number) == name ? number : std::nullopt;
}

bool job_segment_exists(const std::filesystem::path& output_dir, std::uint64_t segment) {
    return platform::is_file(output_dir / segment_name(segment), platform::Links::keep);
}

bool job_lacks_film_end(const JobSettings& job) {
    return !job.single_file &&
           job_segment_exists(job.output_dir, job.segment_count + segments_beyond_end - 1);
}

std::uint64_t job_stream_length(const std::filesystem::path& output_dir) {
    const auto info = platform::file_info(output_dir / stream_file_name);
    return info ? info->size : 0;
}

}  // namespace qv::media
