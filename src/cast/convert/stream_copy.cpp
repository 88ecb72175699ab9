#include "src/cast/convert/stream_copy.h"

#include <algorithm>
#include <limits>
#include <string>

#include "base/text.h"
#include "platform/files.h"
#include "src/media/decode/media_input.h"
#include "src/media/media_source.h"

namespace qv::cast {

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

// AVI files and bare streams have none. One is enough: second fields need none, and in MPEG-PS, where tiny
// frames share one, ffmpeg guesses most of the others right.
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
// shown, once for each packet: for an hour of sound this takes minutes, for several hours.
bool ends_with_long_sound(const std::filesystem::path& film, media::MediaInput& input,
                          const AVStream& picture) {
    constexpr int max_packets = 12'000;            // 4 to 6 minutes of one track; takes ffmpeg up to 3 s
    constexpr std::int64_t mpeg_end = 30'000'000;  // in bytes; holds that many packets of sound
    const auto seek = [&](int stream, std::int64_t place, int flags) {
        return media::libav().avformat_seek_file(&input.context(), stream, 0, place, place, flags) >= 0;
    };
    const std::string format = input.context().iformat->name;
    bool found = false;
    if (format == "avi") {  // its index names the last picture
        found = seek(picture.index, std::numeric_limits<std::int64_t>::max(), AVSEEK_FLAG_ANY);
    } else if (format == "mpeg") {  // by bytes, as its clock may start anew
        const auto size = platform::file_info(film).value_or(platform::FileInfo()).size;
        found = seek(-1, static_cast<std::int64_t>(size) - mpeg_end, AVSEEK_FLAG_BYTE);
    }
    if (!found) return false;
    int pictures = 0;  // the first may be the last one
    for (int packets = 0; packets < max_packets; ++packets) {
        const AVPacket* packet = input.read_packet().value_or(nullptr);
        if (packet == nullptr) return false;
        if (packet->stream_index == picture.index && ++pictures > 1) return false;
    }
    return true;
}

// Only an MP4 file has them: the display matrix, and the edit list of a film that was cut without encoding.
bool is_turned_or_trimmed(AVStream& picture) {
    const auto matrix = media::display_matrix(picture);
    const bool is_upright = !matrix || ((*matrix)[0] > 0 && (*matrix)[4] > 0);
    const AVIndexEntry* first = media::libav().avformat_index_get_entry(&picture, 0);
    return !is_upright || (first != nullptr && (first->flags & AVINDEX_DISCARD_FRAME) != 0);
}

}  // namespace

Result<PictureCopy> look_at_picture(const std::filesystem::path& film, Container container) {
    auto input = media::open_media_input(media::source_of_file(film));
    if (!input) return {};
    const auto streams = input->streams();
    const auto found = std::ranges::find_if(
        streams, [](const AVStream* stream) { return stream->codecpar->codec_type == AVMEDIA_TYPE_VIDEO; });
    // The cover of a song may get lost.
    if (found == streams.end() || ((*found)->disposition & AV_DISPOSITION_ATTACHED_PIC) != 0) return {};

    AVStream& picture = **found;  // stays, while reading on may replace the list
    const std::string codec = media::libav().avcodec_get_name(picture.codecpar->codec_id);
    if (container == Container::mpeg_ts && !fits_mpeg_ts(codec)) return fail("MPEG-TS cannot hold " + codec);
    PictureCopy copy{.fits_hls = !is_turned_or_trimmed(picture)};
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
        times_are_known = !ends_with_long_sound(film, *input, picture);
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
