#include "src/torrent/analysis/track_probe.h"

#include <algorithm>

#include "base/text.h"
#include "src/media/decode/media_input.h"
#include "src/torrent/http/stream_server.h"

namespace qv::torrent {
namespace {

using namespace std::chrono_literals;

constexpr auto probe_timeout = 60s;
// No playlists: a stranger's file must not make FFmpeg open further addresses.
constexpr media::AddressRules probe_rules{
    .protocols = "http,tcp", .formats = "matroska,webm,mov,mp4,m4a,3gp,3g2,mj2,avi,mpegts,mpeg,flv,asf,ogg"};

Json codec_name(const AVStream& stream) { return media::libav().avcodec_get_name(stream.codecpar->codec_id); }

bool has_disposition(const AVStream& stream, int flag) { return (stream.disposition & flag) != 0; }

Json tag(const AVStream& stream, const char* name) {
    const AVDictionaryEntry* entry = media::libav().av_dict_get(stream.metadata, name, nullptr, 0);
    const std::string_view text = trim(entry ? entry->value : "");
    return text.empty() ? Json() : Json(lossy_utf8(text));
}

Json describe_video(const AVStream& stream) {
    const AVCodecParameters& codec = *stream.codecpar;
    return JsonObject{
        {"codec", codec_name(stream)},
        {"width", std::max(codec.width, 0)},
        {"height", std::max(codec.height, 0)},
        {"hdr", codec.color_trc == AVCOL_TRC_SMPTE2084 || codec.color_trc == AVCOL_TRC_ARIB_STD_B67}};
}

Json describe_track(const AVStream& stream, int channels) {
    return JsonObject{{"codec", codec_name(stream)},
                      {"channels", std::max(channels, 0)},
                      {"language", tag(stream, "language")},
                      {"title", tag(stream, "title")},
                      {"default", has_disposition(stream, AV_DISPOSITION_DEFAULT)},
                      {"forced", has_disposition(stream, AV_DISPOSITION_FORCED)},
                      {"sdh", has_disposition(stream, AV_DISPOSITION_HEARING_IMPAIRED)},
                      {"commentary", has_disposition(stream, AV_DISPOSITION_COMMENT)}};
}

Json describe_streams(const media::MediaInput& input) {
    Json video;
    JsonArray audio;
    JsonArray subtitles;
    for (const AVStream* stream : input.streams()) {
        const AVMediaType type = stream->codecpar->codec_type;
        if (type == AVMEDIA_TYPE_AUDIO) {
            audio.push_back(describe_track(*stream, stream->codecpar->ch_layout.nb_channels));
        } else if (type == AVMEDIA_TYPE_SUBTITLE) {
            subtitles.push_back(describe_track(*stream, 0));
        } else if (type == AVMEDIA_TYPE_VIDEO && video.is_null() &&
                   !has_disposition(*stream, AV_DISPOSITION_ATTACHED_PIC)) {
            video = describe_video(*stream);
        }
    }
    return JsonObject{
        {"video", std::move(video)}, {"audio", std::move(audio)}, {"subtitles", std::move(subtitles)}};
}

}  // namespace

Result<Json> probe_stream_tracks(const std::string& address, std::uint16_t stream_port) {
    if (stream_port == 0 || !is_stream_address(address, stream_port)) {
        return fail("not a torrent stream", ErrorKind::invalid_input);
    }
    const auto guard = std::make_shared<media::ReadGuard>(media::ReadLimits{.deadline = probe_timeout});
    const auto input = media::open_media_input(address, guard, probe_rules);
    if (input) return describe_streams(*input);
    if (guard->should_stop()) return fail("timeout", ErrorKind::timed_out);
    const Error* cause = input.error().cause();  // without "open: "
    return fail((cause ? *cause : input.error()).with_context("unreadable"));
}

}  // namespace qv::torrent
