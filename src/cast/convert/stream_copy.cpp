#include "src/cast/convert/stream_copy.h"

#include <algorithm>
#include <limits>
#include <memory>
#include <string>

#include "base/numbers.h"
#include "base/text.h"
#include "src/media/decode/media_input.h"
#include "src/media/media_source.h"

namespace qv::cast {

using namespace std::chrono_literals;

namespace {

// Those with a stream type of their own (ISO/IEC 13818-1, table 2-34). ffmpeg writes all others as private
// data, which no player takes for a picture.
bool fits_mpeg_ts(const std::string& codec) {
    return is_one_of(codec, "h264", "hevc", "mpeg4", "mpeg2video", "mpeg1video", "vc1", "dirac", "cavs",
                     "avs2", "avs3");
}

// Many DivX and Xvid films hold two frames in one packet and nothing in a later one, which gives both frames
// one time. The second is a B-frame, so the first B-frame tells whether they do.
bool has_packed_frames(media::MediaInput& input, const AVStream& picture) {
    constexpr int packets_to_search = 300;
    const std::string frame_start("\0\0\1\xb6", 4);  // ISO/IEC 14496-2: the frame's type follows in two bits
    for (int searched = 0; searched < packets_to_search; ++searched) {
        const AVPacket* packet = input.read_packet().value_or(nullptr);
        if (packet == nullptr) break;
        if (packet->stream_index != picture.index) continue;
        const std::string data(packet->data, packet->data + packet->size);
        const std::size_t frame = data.find(frame_start);
        if (frame == std::string::npos) continue;
        if (data.find(frame_start, frame + 1) != std::string::npos) return true;
        const bool is_b_frame = (data[frame + frame_start.size()] & 0xc0) == 0x80;
        if (is_b_frame) break;
    }
    return false;
}

// AVI files and bare streams have none.
bool has_presentation_times(media::MediaInput& input, const AVStream& picture) {
    constexpr int packets_to_ask = 10;
    for (int asked = 0; asked < packets_to_ask;) {
        const AVPacket* packet = input.read_packet().value_or(nullptr);
        if (packet == nullptr) break;
        if (packet->stream_index != picture.index) continue;
        if (packet->pts != AV_NOPTS_VALUE) return true;
        ++asked;
    }
    return false;
}

// ffmpeg searches all that follows the last picture of an AVI or MPEG-PS film for the time at which that is
// shown, once for each packet. The ends that the film states may be wrong, and its clock may start anew: they
// only tell where to look, and the sound that is found there is counted.
bool goes_on_long_after(const std::string& source, const media::MediaInput& input, const AVStream& picture) {
    constexpr double max_rest = 600;   // in seconds; takes ffmpeg 4 to 10 s
    constexpr int max_pictures = 300;  // the seek may lead to a place some seconds before the last one
    const std::string format = input.context().iformat->name;
    if (!is_one_of(format, "avi", "mpeg")) return false;
    // AVI files do not say how long sound of a constant bit rate is, only whether there is any.
    const auto sound_end = [&](const AVStream* stream) {
        if (stream->codecpar->codec_type != AVMEDIA_TYPE_AUDIO) return 0.0;
        const bool may_be_long =
            format == "avi" && media::libav().avformat_index_get_entries_count(stream) > 0;
        return media::stream_time(*stream, stream->duration)
            .value_or(may_be_long ? std::numeric_limits<double>::infinity() : 0);
    };
    const AVStream* sound = *std::ranges::max_element(input.streams(), {}, sound_end);
    // Unknown when an MPEG-PS film's last 500 kB hold no picture.
    const auto picture_end = media::stream_time(picture, picture.duration);
    if (sound_end(sound) <= picture_end.value_or(0) + max_rest) return false;

    const double place =
        picture_end.value_or(input.duration() - 1.1 * max_rest) + media::stream_start_time(*sound);
    const auto target = to_integer<std::int64_t>(place / av_q2d(sound->time_base));
    // Where the clock starts anew, the seek may read the whole film.
    const media::ReadLimits limits{.deadline = 4s};
    auto film = media::open_media_input(source, std::make_shared<media::ReadGuard>(limits));
    if (!film || media::libav().avformat_seek_file(&film->context(), sound->index, 0, target, target,
                                                   AVSEEK_FLAG_ANY) < 0)
        return false;
    int pictures = 0;
    for (double rest = 0; rest < max_rest;) {
        const AVPacket* packet = film->read_packet().value_or(nullptr);
        if (packet == nullptr) return false;
        if (packet->stream_index == sound->index) {
            rest += media::stream_time(*sound, packet->duration).value_or(0);
        } else if (packet->stream_index == picture.index) {
            if (++pictures > max_pictures) return false;
            rest = 0;
        }
    }
    return true;
}

}  // namespace

Result<PictureCopy> look_at_picture(const std::filesystem::path& film, Container container) {
    const std::string source = media::source_of_file(film);
    auto input = media::open_media_input(source);
    if (!input) return {};
    const auto streams = input->streams();
    const auto found = std::ranges::find_if(
        streams, [](const AVStream* stream) { return stream->codecpar->codec_type == AVMEDIA_TYPE_VIDEO; });
    // The cover of a song may get lost.
    if (found == streams.end() || ((*found)->disposition & AV_DISPOSITION_ATTACHED_PIC) != 0) return {};

    const AVStream& picture = **found;  // stays, while reading on may replace the list
    const std::string codec = media::libav().avcodec_get_name(picture.codecpar->codec_id);
    if (container == Container::mpeg_ts && !fits_mpeg_ts(codec)) return fail("MPEG-TS cannot hold " + codec);
    PictureCopy copy;
    // Other containers hold its header apart from the frames, and ffmpeg would leave it out.
    if (container == Container::mpeg_ts && codec == "mpeg4") copy.output_options = {"-bsf:v", "dump_extra"};
    const bool is_reordered = picture.codecpar->video_delay > 0;
    if (!is_reordered) return copy;
    bool times_are_known = true;
    if (is_one_of(codec, "h264", "hevc")) {
        times_are_known = has_presentation_times(*input, picture);
    } else if (codec == "mpeg4" && has_packed_frames(*input, picture)) {
        times_are_known = false;
    } else {
        // These have so simple an order that ffmpeg can work out the times.
        copy.input_options = {"-fflags", "+genpts"};
        times_are_known = !goes_on_long_after(source, *input, picture);
    }
    if (!times_are_known) return fail("the film does not say when its frames are shown");
    return copy;
}

Result<bool> is_aac_track(const std::filesystem::path& film, std::int64_t index) {
    const auto input = media::open_media_input(media::source_of_file(film));
    if (!input) return false;
    for (const AVStream* stream : input->streams()) {
        if (stream->codecpar->codec_type == AVMEDIA_TYPE_AUDIO && index-- == 0)
            return stream->codecpar->codec_id == AV_CODEC_ID_AAC;
    }
    return false;
}

}  // namespace qv::cast
