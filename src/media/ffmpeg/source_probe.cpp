#include "src/media/ffmpeg/source_probe.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "platform/files.h"
#include "src/media/decode/media_input.h"
#include "src/media/media_source.h"

namespace qv::media {

namespace {

constexpr double measured_tail_seconds = 60;

bool is_moving_picture(const AVStream* stream) {
    return stream != nullptr && stream->codecpar->codec_type == AVMEDIA_TYPE_VIDEO &&
           (stream->disposition & AV_DISPOSITION_ATTACHED_PIC) == 0;
}

const AVStream* find_video(const MediaInput& input) {
    if (const AVStream* best = input.best_stream(AVMEDIA_TYPE_VIDEO); is_moving_picture(best)) return best;
    const auto streams = input.streams();
    const auto found = std::ranges::find_if(streams, is_moving_picture);
    return found == streams.end() ? nullptr : *found;
}

// The next packet that says when it is shown. Null at the end, and where reading fails.
const AVPacket* next_picture(MediaInput& input, const AVStream& video) {
    while (const AVPacket* packet = input.read_packet().value_or(nullptr)) {
        if (packet->stream_index == video.index && packet_time(video, *packet)) return packet;
    }
    return nullptr;
}

// When the last picture ends. The container's own duration may be that of a longer sound or subtitle track.
double video_end_time(MediaInput& input, const AVStream& video) {
    const double tick = static_cast<double>(video.time_base.num) / std::max(video.time_base.den, 1);
    if (video.duration > 0) return stream_start_time(video) + tick * static_cast<double>(video.duration);
    if (input.duration() <= 0) return 0;

    // Where seeking fails, reading goes on from the start and finds the same end.
    static_cast<void>(
        input.seek(std::max(0.0, input.duration() + input.start_time() - measured_tail_seconds)));
    double end = 0;
    while (const AVPacket* packet = next_picture(input, video)) {
        const auto ticks = static_cast<double>(std::max<std::int64_t>(packet->duration, 0));
        end = std::max(end, *packet_time(video, *packet) + tick * ticks);
    }
    return end;
}

// FFmpeg takes the length of an MPEG film from its first and last times. That is too short for one that was
// joined from parts and whose clock starts anew with each; nor does a time lead to one place there. This adds
// up what passes between a few places. Where far more passes than mostly, the clock jumped, as it does before
// and after an advert with a clock of its own: that counts for nothing.
bool goes_on_after(double end, MediaInput& input, const AVStream& video, std::int64_t size) {
    constexpr std::int64_t places = 25;
    constexpr double longest_step = 2;  // times the usual one
    constexpr double tolerance = 1.1;   // times the stated length: small jumps within a DVD film add up, too
    if (input.context().duration_estimation_method != AVFMT_DURATION_FROM_PTS) return false;
    const double start = stream_start_time(video);
    double latest = start;
    std::vector<double> steps;
    for (std::int64_t place = 0; place < size; place += size / places + 1) {
        if (libav().avformat_seek_file(&input.context(), -1, 0, place, place, AVSEEK_FLAG_BYTE) < 0) break;
        const AVPacket* picture = next_picture(input, video);
        // Pictures are not stored in the order in which they are shown.
        while (picture != nullptr && picture->dts == AV_NOPTS_VALUE) picture = next_picture(input, video);
        if (picture == nullptr) break;
        place = std::max(place, picture->pos);  // pictures may be rare
        const double time = *stream_time(video, picture->dts);
        steps.push_back(time - std::exchange(latest, time));
    }
    if (steps.empty()) return false;
    std::ranges::sort(steps);
    const double limit = longest_step * steps[steps.size() / 2];
    double length = 0;
    for (const double step : steps) length += step > 0 && step <= limit ? step : 0;
    return length > tolerance * (end - start);
}

}  // namespace

Result<SourceProbe> probe_conversion_source(const std::filesystem::path& source, std::uint64_t audio_index) {
    auto input = open_media_input(source_of_file(source));
    if (!input) return fail("unreadable");
    const AVStream* video = find_video(*input);
    if (video == nullptr) return fail("no_video");

    const AVCodecParameters& picture = *video->codecpar;
    SourceProbe probe;
    probe.video_index = static_cast<std::uint64_t>(video->index);
    if (video->avg_frame_rate.den > 0) probe.frame_rate = av_q2d(video->avg_frame_rate);
    probe.width = static_cast<std::uint32_t>(std::max(picture.width, 0));
    probe.height = static_cast<std::uint32_t>(std::max(picture.height, 0));
    if (const auto* format = libav().av_pix_fmt_desc_get(static_cast<AVPixelFormat>(picture.format))) {
        probe.bit_depth = format->comp[0].depth;
    }
    probe.hdr = picture.color_trc == AVCOL_TRC_SMPTE2084 || picture.color_trc == AVCOL_TRC_ARIB_STD_B67;
    probe.video_delay = std::max(0.0, stream_start_time(*video) - input->start_time());

    std::uint64_t position = 0;
    for (const AVStream* stream : input->streams()) {
        if (stream->codecpar->codec_type != AVMEDIA_TYPE_AUDIO || position++ != audio_index) continue;
        probe.audio_codec = libav().avcodec_get_name(stream->codecpar->codec_id);
        probe.audio_channels =
            static_cast<std::uint32_t>(std::max(stream->codecpar->ch_layout.nb_channels, 0));
    }
    const double end = video_end_time(*input, *video);
    const auto size = platform::file_info(source).value_or(platform::FileInfo()).size;
    if (end > 0 && !goes_on_after(end, *input, *video, static_cast<std::int64_t>(size))) {
        probe.duration = std::max(0.0, end - input->start_time());
    }
    return probe;
}

}  // namespace qv::media
