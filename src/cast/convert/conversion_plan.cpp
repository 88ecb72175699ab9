#include "src/cast/convert/conversion_plan.h"

#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "src/cast/convert/prepare_requests.h"

namespace qv::cast {

using media::AudioMode;
using media::JobSettings;
using media::segment_seconds;
using media::SourceProbe;

namespace {

constexpr double min_duration = 0.5;
// A damaged file may claim years, and the playlist names every segment.
constexpr double max_duration = 7 * 24 * 3600;
constexpr double max_frame_rate = 61;
constexpr double default_frame_rate = 25;
constexpr double min_usual_frame_rate = 16;  // of silent films
constexpr double time_tolerance = 0.001;
constexpr double level_41_macroblock_rate = 245'760;
constexpr std::uint32_t copied_audio_kbps = 640;
constexpr std::uint64_t size_limit_margin = 256 << 20;

void plan_video(JobSettings& job, const SourceProbe& source) {
    const double source_rate = source.frame_rate > 0 ? source.frame_rate : default_frame_rate;
    job.frame_step = to_integer<std::uint32_t>(std::ceil(source_rate / max_frame_rate));
    const double film_rate = source_rate / job.frame_step;
    double rate = film_rate;
    // Left to itself, ffmpeg converts at the rate that it guesses from the film's first seconds. A recorded
    // screen may stand still then, and lose its pictures later on; a phone's uneven times may give hundreds.
    // Where such a film moves, it shows more pictures than on average: 30 or 60, as a rule.
    const double guess = source.guessed_frame_rate / job.frame_step;
    if (guess < min_usual_frame_rate || guess > max_frame_rate)
        rate = job.frame_rate = film_rate > max_frame_rate / 2 ? 60 : 30;
    const double macroblocks = std::ceil(source.width / 16.0) * std::ceil(source.height / 16.0);
    job.video_stream = source.video_index;
    job.gop = to_integer<std::uint32_t>(std::ceil(segment_seconds * rate));
    const bool frames_fit_segments = job.gop == segment_seconds * rate && source.video_delay < time_tolerance;
    if (!frames_fit_segments) job.unaligned_frame_period = 1 / rate;
    job.h264_level = macroblocks * rate > level_41_macroblock_rate ? "4.2" : "4.1";
    job.video_kbps =
        std::clamp(to_integer<std::uint32_t>(rate * source.width * source.height / 10'000), 1'000u, 12'000u);

    job.total_duration = source.duration;
    job.segment_count = to_integer<std::uint64_t>(std::ceil(source.duration / segment_seconds));
    // ffmpeg may never write a segment that would hold less than two frames.
    const double last_seconds =
        source.duration - static_cast<double>((job.segment_count - 1) * segment_seconds);
    if (job.segment_count > 1 && last_seconds < 2 / film_rate) --job.segment_count;
}

void plan_audio(JobSettings& job, const SourceProbe& source) {
    job.source_audio_codec = source.audio_codec;
    job.source_channels = source.audio_channels;
    if (!source.audio_codec) return;
    // Segments of different runs are played one after the other, so all runs must write one format.
    const bool can_copy = job.single_file && (source.audio_codec == "aac" || source.audio_codec == "ac3");
    job.audio_mode = can_copy ? AudioMode::automatic : AudioMode::encoded;
    if (job.single_file && source.audio_channels > 2) {
        job.audio = {"ac3", std::min(source.audio_channels, 6u), 448};
    } else {
        job.audio = {"aac", 2, 192, source.audio_channels == 6};
    }
}

}  // namespace

Result<ConversionPlan> plan_conversion(const ConvertArgs& args, const SourceProbe& source) {
    if (std::max(source.width, source.height) > 1920 || std::min(source.width, source.height) > 1080)
        return fail("too_large");
    if (source.hdr || source.bit_depth > 8) return fail("hdr");
    if (!(source.duration >= min_duration && source.duration <= max_duration)) return fail("no_duration");

    ConversionPlan plan;
    JobSettings& job = plan.settings;
    job.input_path = local_file(args.path);
    job.single_file = args.target == ConvertTarget::ts;
    job.seeks_between_keyframes = source.seeks_between_keyframes;
    job.audio_stream = args.audio_index;
    plan_video(job, source);
    plan_audio(job, source);

    const auto second = to_integer<std::uint64_t>(clamp_number(args.position, 0, source.duration));
    if (job.single_file) {
        job.start_offset = static_cast<double>(second);
    } else {
        plan.first_segment = std::min(second / segment_seconds, job.segment_count - 1);
    }
    const double start = job.start_offset + static_cast<double>(plan.first_segment * segment_seconds);

    const auto encoding = media::audio_encoding(job, start);
    const bool has_audio = job.audio_mode != AudioMode::none;
    const std::uint32_t audio_kbps = encoding ? encoding->kbps : has_audio ? copied_audio_kbps : 0;
    const double bytes_per_second = (job.video_kbps + audio_kbps) * 1000.0 / 8;
    // A receiver may seek back, so segments are counted from the start of the film.
    plan.estimated_size =
        to_integer<std::uint64_t>(bytes_per_second * (source.duration - job.start_offset) * 1.1);
    job.size_limit = 2 * plan.estimated_size + size_limit_margin;

    plan.status = {.path = args.path,
                   .target = args.target,
                   .start = start,
                   .duration = source.duration,
                   .width = source.width,
                   .height = source.height,
                   .bitrate = job.video_kbps,
                   .audio = encoding    ? encoding->codec
                            : has_audio ? "copy"
                                        : "none"};
    return plan;
}

}  // namespace qv::cast
