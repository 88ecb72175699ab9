#include "src/media/credits/credits.h"

#include <algorithm>
#include <array>
#include <utility>

#include "platform/threads.h"
#include "src/media/credits/picture_scan.h"
#include "src/media/intro/audio_fingerprint.h"
#include "src/media/media_source.h"

namespace qv::media {
namespace {

constexpr std::chrono::seconds scan_timeout{15};
constexpr std::chrono::seconds scan_patience = scan_timeout + film_disk_timeout;  // for a read under way
// A shared ending reaches to the film's end when dark credits, or that end, follow within so many seconds.
constexpr double max_gap_to_dark_credits = 8;
constexpr double max_gap_to_end = 45;
constexpr double longest_line = 10;  // of dialogue, which may begin before the credits
constexpr int commas_before_packet_text = 8;

std::optional<TimeRange> shared_ending(FingerprintCache& cache, const CreditsRequest& request,
                                       CacheGeneration began) {
    for (const std::string& neighbour : request.neighbours) {
        const auto shared =
            find_shared_intro(cache, local_file_source(request.path, request.disk),
                              local_file_source(neighbour, request.disk), SoundWindow::ending, began);
        if (shared && *shared) return (*shared)->range;  // one that cannot be compared is passed over
    }
    return std::nullopt;
}

bool is_text_subtitle(const AVStream* stream) {
    constexpr std::array codecs{AV_CODEC_ID_TEXT,   AV_CODEC_ID_SSA,    AV_CODEC_ID_MOV_TEXT, AV_CODEC_ID_SRT,
                                AV_CODEC_ID_SUBRIP, AV_CODEC_ID_WEBVTT, AV_CODEC_ID_ASS};
    return stream->codecpar->codec_type == AVMEDIA_TYPE_SUBTITLE &&
           std::ranges::count(codecs, stream->codecpar->codec_id) > 0;
}

std::string_view text_of(const AVPacket& packet, AVCodecID codec) {
    const ByteView payload(packet.data, static_cast<std::size_t>(packet.size));
    if (codec == AV_CODEC_ID_SSA || codec == AV_CODEC_ID_ASS) {
        return after_commas(payload.text(), commas_before_packet_text);
    }
    if (codec != AV_CODEC_ID_MOV_TEXT) return payload.text();
    // 3GPP timed text: a big-endian length, the text, then boxes of styles.
    if (payload.size() < 2) return {};
    return payload.text().substr(2, static_cast<std::size_t>(payload[0] << 8 | payload[1]));
}

Result<> add_embedded_cues(MediaInput& input, double from, std::vector<SubtitleCue>& cues) {
    if (std::ranges::none_of(input.streams(), is_text_subtitle)) return {};
    QV_TRY(input.seek(input.clock_start() + from - longest_line));
    while (true) {
        QV_TRY(const AVPacket* packet, input.read_packet());
        if (input.guard().should_stop()) return fail("the subtitles took too long", ErrorKind::timed_out);
        if (!packet) return {};
        const AVStream& stream = *input.streams()[static_cast<std::size_t>(packet->stream_index)];
        const auto timestamp = stream_time(stream, packet->pts);
        if (!is_text_subtitle(&stream) || !timestamp) continue;
        const double start = *timestamp - input.clock_start();
        if (start > input.duration()) return {};
        if (is_non_dialogue_text(text_of(*packet, stream.codecpar->codec_id))) continue;
        cues.push_back(
            {start, start + stream_time(stream, std::max<std::int64_t>(packet->duration, 0)).value_or(0)});
    }
}

Result<std::vector<SubtitleCue>> all_cues(MediaInput& input, const CreditsRequest& request, double from) {
    std::vector<SubtitleCue> cues;
    for (const auto& path : request.subtitles) {
        request.disk->go_on(scan_patience);
        QV_TRY(const auto of_file, read_subtitle_cues(path));
        cues.insert(cues.end(), of_file.begin(), of_file.end());
    }
    request.disk->go_on(scan_patience);
    QV_TRY(add_embedded_cues(input, from, cues));
    return cues;
}

Result<std::optional<double>> dark_credits_start(MediaInput& input, const CreditsRequest& request) {
    if (input.duration() < min_episode_seconds) return std::nullopt;
    QV_TRY(const auto samples, scan_last_pictures(input));
    const auto credits = find_dark_run(samples, input.duration()).credits;
    if (!credits) return std::nullopt;
    auto cues = all_cues(input, request, credits->start);
    if (!cues) return std::nullopt;  // better to offer no skip than to cut off dialogue
    return start_after_speech(*credits, samples, *std::move(cues));
}

}  // namespace

Result<std::optional<TimeRange>> find_credits_start(FingerprintCache& cache, const CreditsRequest& request,
                                                    CacheGeneration began) {
    const platform::BackgroundMode background;
    auto shared = shared_ending(cache, request, began);
    request.disk->go_on();
    static_cast<void>(is_file_that_answers(path_of_source(request.path).value_or(request.path)));
    if (!request.disk->go_on(scan_patience)) return disk_silence();
    QV_TRY(auto input,
           open_media_input(request.path, std::make_shared<ReadGuard>(ReadLimits{.deadline = scan_timeout})));
    QV_TRY(const auto dark_start, dark_credits_start(input, request));

    const double end = input.duration();
    if (!shared) return dark_start ? std::optional(TimeRange{*dark_start, end}) : std::nullopt;
    if ((dark_start && *dark_start - shared->end <= max_gap_to_dark_credits) ||
        end - shared->end <= max_gap_to_end) {
        shared->end = end;
    }
    return shared;
}

}  // namespace qv::media
