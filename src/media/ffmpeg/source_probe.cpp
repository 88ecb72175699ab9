#include "src/media/ffmpeg/source_probe.h"

#include <algorithm>
#include <string_view>

#include "platform/files.h"
#include "src/media/decode/media_input.h"
#include "src/media/ffmpeg/running_time.h"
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
    static_cast<void>(input.seek(input.duration() + input.start_time() - measured_tail_seconds));
    double end = 0;
    while (const AVPacket* packet = next_picture(input, video)) {
        const auto ticks = static_cast<double>(std::max<std::int64_t>(packet->duration, 0));
        end = std::max(end, *packet_time(video, *packet) + tick * ticks);
    }
    return end;
}

// Whether a film was joined from parts and has far more than its first and last times say. Jumps within a DVD
// film may add up to a little, too.
bool goes_on_after(double end, MediaInput& input, const AVStream& video, std::int64_t size) {
    return input.context().duration_estimation_method == AVFMT_DURATION_FROM_PTS &&
           measure_running_time(input, video, size) > 1.05 * (end - stream_start_time(video));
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
    AVFormatContext& film = input->context();
    const AVRational guess = libav().av_guess_frame_rate(&film, film.streams[video->index], nullptr);
    if (guess.den > 0) probe.guessed_frame_rate = av_q2d(guess);
    probe.width = static_cast<std::uint32_t>(std::max(picture.width, 0));
    probe.height = static_cast<std::uint32_t>(std::max(picture.height, 0));
    if (const auto* format = libav().av_pix_fmt_desc_get(static_cast<AVPixelFormat>(picture.format))) {
        probe.bit_depth = format->comp[0].depth;
    }
    probe.hdr = picture.color_trc == AVCOL_TRC_SMPTE2084 || picture.color_trc == AVCOL_TRC_ARIB_STD_B67;
    probe.video_delay = std::max(0.0, stream_start_time(*video) - input->start_time());
    probe.seeks_between_keyframes = std::string_view(input->context().iformat->name) == "mpegts";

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
