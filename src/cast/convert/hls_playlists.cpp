#include "src/cast/convert/hls_playlists.h"

#include <fmt/core.h>

#include <algorithm>
#include <cmath>
#include <sstream>

#include "base/numbers.h"
#include "base/text.h"
#include "platform/files.h"
#include "src/media/ffmpeg/job_arguments.h"

namespace qv::cast {

namespace fs = std::filesystem;

namespace {

struct Segment {
    std::string name;
    double seconds = 0;
};

std::string vod_playlist(std::int64_t target_duration, const std::vector<Segment>& segments) {
    std::string text = fmt::format(
        "#EXTM3U\n#EXT-X-VERSION:3\n#EXT-X-TARGETDURATION:{}\n#EXT-X-MEDIA-SEQUENCE:0\n#EXT-X-PLAYLIST-TYPE:"
        "VOD\n",
        target_duration);
    for (const Segment& segment : segments)
        text += fmt::format("#EXTINF:{:.3f},\n{}\n", segment.seconds, segment.name);
    return text + "#EXT-X-ENDLIST\n";
}

// Tags of a file may hold anything; a quote or a line end would let them add attributes and addresses.
std::string m3u8_quoted_value(std::string_view text) {
    std::string value;
    while (!text.empty()) {
        const char32_t character = take_character(text);
        const bool is_control = character < 0x20 || (character >= 0x7f && character < 0xa0);
        if (!is_control) append_character(value, character == U'"' ? U'\'' : character);
    }
    return value;
}

std::string name_and_language(const TrackSource& track, bool hidden, std::string default_name) {
    const std::string title = hidden ? "" : m3u8_quoted_value(track.title.value_or(""));
    const std::string language = m3u8_quoted_value(track.lang.value_or(""));
    const bool has_language = !trim(language).empty();
    if (has_language) default_name = language;
    return fmt::format("NAME=\"{}\"{}", trim(title).empty() ? default_name : title,
                       has_language ? fmt::format(",LANGUAGE=\"{}\"", language) : "");
}

struct Rendition {
    double seconds = 0;
    double peak_bit_rate = 0;
};

Result<Rendition> measure_rendition(const fs::path& playlist) {
    constexpr std::string_view duration_tag = "#EXTINF:";
    QV_TRY(const std::string text, platform::read_file(playlist));
    Rendition rendition;
    double seconds = 0;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        if (line.starts_with(duration_tag)) {
            seconds = parse_decimal(line.substr(0, line.find(',')).substr(duration_tag.size())).value_or(0);
        } else if (!line.empty() && !line.starts_with('#')) {
            QV_TRY(const auto segment, platform::file_info(playlist.parent_path() / line));
            rendition.seconds += seconds;
            // A last segment of a frame or two says nothing of the rate.
            const double bit_rate = 8 * static_cast<double>(segment.size) / std::max(seconds, 1.0);
            rendition.peak_bit_rate = std::max(rendition.peak_bit_rate, bit_rate);
        }
    }
    return rendition;
}

}  // namespace

std::string conversion_playlist(std::uint64_t segment_count, double duration) {
    std::vector<Segment> segments;
    for (std::uint64_t i = 0; i < segment_count; ++i) {
        const double rest = duration - static_cast<double>(i * media::segment_seconds);
        segments.push_back({media::segment_name(i), i + 1 < segment_count ? media::segment_seconds : rest});
    }
    return vod_playlist(media::segment_seconds + 1, segments);
}

std::string write_hls_master_playlist(const HlsPlan& plan, std::uint64_t bandwidth) {
    std::string text = "#EXTM3U\n#EXT-X-VERSION:7\n#EXT-X-INDEPENDENT-SEGMENTS\n";
    for (std::size_t i = 0; i < plan.audio.size(); ++i) {
        text += fmt::format(
            "#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID=\"aud\",{},DEFAULT={},AUTOSELECT=YES,URI=\"a{}.m3u8\"\n",
            name_and_language(plan.audio[i], plan.hidden, fmt::format("Audio {}", i + 1)),
            i == 0 ? "YES" : "NO", i);
    }
    for (std::size_t i = 0; i < plan.subs.size(); ++i) {
        text += fmt::format(
            "#EXT-X-MEDIA:TYPE=SUBTITLES,GROUP-ID=\"sub\",{},DEFAULT=NO,AUTOSELECT=YES,FORCED=NO,URI=\"s{}."
            "m3u8\"\n",
            name_and_language(plan.subs[i], plan.hidden, fmt::format("Subtitles {}", i + 1)), i);
    }
    text += fmt::format("#EXT-X-STREAM-INF:BANDWIDTH={}", bandwidth);
    if (plan.width > 0 && plan.height > 0) text += fmt::format(",RESOLUTION={}x{}", plan.width, plan.height);
    if (plan.frame_rate > 0) text += fmt::format(",FRAME-RATE={:.3f}", plan.frame_rate);
    if (plan.range == "PQ" || plan.range == "HLG") text += ",VIDEO-RANGE=" + *plan.range;
    if (!plan.audio.empty()) text += ",AUDIO=\"aud\"";
    if (!plan.subs.empty()) text += ",SUBTITLES=\"sub\"";
    return text + "\nvideo.m3u8\n";
}

Result<> write_hls_playlists(const fs::path& folder, const HlsPlan& plan) {
    QV_TRY(const Rendition video, measure_rendition(folder / "video.m3u8"));
    double audio_bit_rate = 0;
    for (std::size_t i = 0; i < plan.audio.size(); ++i) {
        QV_TRY(const Rendition audio, measure_rendition(folder / fmt::format("a{}.m3u8", i)));
        audio_bit_rate = std::max(audio_bit_rate, audio.peak_bit_rate);
    }
    for (std::size_t i = 0; i < plan.subs.size(); ++i) {
        const Segment whole{fmt::format("s{}.vtt", i), video.seconds};
        QV_TRY(
            platform::create_file(folder / fmt::format("s{}.m3u8", i),
                                  vod_playlist(to_integer<std::int64_t>(std::ceil(video.seconds)), {whole})));
    }
    const auto bandwidth = to_integer<std::uint64_t>(std::ceil(video.peak_bit_rate + audio_bit_rate));
    return platform::create_file(folder / "master.m3u8", write_hls_master_playlist(plan, bandwidth));
}

}  // namespace qv::cast
