#include "src/cast/convert/stream_copy.h"

#include <algorithm>
#include <string>
#include <string_view>

#include "base/text.h"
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

// ffmpeg searches all that follows an AVI file's last picture for the time at which that is shown, once for
// each packet. The header and the index must both say so: the one may state any length, and the other counts
// PCM in bytes.
bool goes_on_long_after(const media::MediaInput& input, AVStream& picture) {
    constexpr double max_rest = 600;  // in seconds; takes ffmpeg 2 s
    const auto stated_end = media::stream_time(picture, picture.duration);
    if (std::string_view(input.context().iformat->name) != "avi" || !stated_end ||
        input.duration() <= *stated_end + max_rest)
        return false;
    const auto end_of = [](AVStream* stream) {
        const int count = media::libav().avformat_index_get_entries_count(stream);
        const AVIndexEntry* last = media::libav().avformat_index_get_entry(stream, count - 1);
        return last ? media::stream_time(*stream, last->timestamp).value_or(0) : 0;
    };
    const double end = end_of(&picture);
    return std::ranges::any_of(input.streams(),
                               [&](AVStream* stream) { return end_of(stream) > end + max_rest; });
}

}  // namespace

Result<PictureCopy> look_at_picture(const std::filesystem::path& film, Container container) {
    auto input = media::open_media_input(media::source_of_file(film));
    if (!input) return {};
    const auto streams = input->streams();
    const auto picture = std::ranges::find_if(
        streams, [](const AVStream* stream) { return stream->codecpar->codec_type == AVMEDIA_TYPE_VIDEO; });
    // The cover of a song may get lost.
    if (picture == streams.end() || ((*picture)->disposition & AV_DISPOSITION_ATTACHED_PIC) != 0) return {};

    const std::string codec = media::libav().avcodec_get_name((*picture)->codecpar->codec_id);
    if (container == Container::mpeg_ts && !fits_mpeg_ts(codec)) return fail("MPEG-TS cannot hold " + codec);
    PictureCopy copy;
    // Other containers hold its header apart from the frames, and ffmpeg would leave it out.
    if (container == Container::mpeg_ts && codec == "mpeg4") copy.output_options = {"-bsf:v", "dump_extra"};
    const bool is_reordered = (*picture)->codecpar->video_delay > 0;
    if (!is_reordered) return copy;
    bool times_are_known = true;
    if (is_one_of(codec, "h264", "hevc")) {
        times_are_known = has_presentation_times(*input, **picture);
    } else {
        // These have so simple an order that ffmpeg can work out the times.
        copy.input_options = {"-fflags", "+genpts"};
        times_are_known = !goes_on_long_after(*input, **picture);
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
