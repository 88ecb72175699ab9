#include "src/windows/playback/opening_errors.h"

#include <string_view>

#include "base/text.h"
#include "platform/log.h"

namespace qv::windows {

namespace {

using namespace std::string_view_literals;

constexpr const char* no_segments = "none of its segments can be played";

// "tcp: Connection to tcp://host:80 failed: Connection refused" and the like.
std::string_view last_part(std::string_view line) {
    const std::size_t colon = line.rfind(": ");
    return colon == line.npos ? line : line.substr(colon + 2);
}

// "ERROR: [site] ID: Not available; please report this issue on …": what the viewer can use of it.
std::string_view words_of_ytdlp(std::string_view error) {
    const std::size_t site_end = error.find("] ");
    if (error.starts_with('[') && site_end != error.npos) {
        error.remove_prefix(site_end + 2);
        const std::size_t id_end = error.find(": ");
        if (id_end < error.find(' ')) error.remove_prefix(id_end + 2);
    }
    for (const std::string_view addition : {"; please report"sv, " (caused by"sv, ": http"sv})
        error = error.substr(0, error.find(addition));
    return error;
}

}  // namespace

bool is_named_as_list(std::string_view address) {
    const std::string_view path = address.substr(0, address.find_first_of("?#"));
    return ends_with_ignoring_ascii_case(path, ".m3u8") || ends_with_ignoring_ascii_case(path, ".m3u");
}

bool has_failed_to_open(const mpv_event_end_file& end) {
    return end.error == MPV_ERROR_LOADING_FAILED || end.error == MPV_ERROR_UNKNOWN_FORMAT;
}

std::unique_ptr<Mpv> listen_to_errors(const Mpv& mpv) {
    auto log = mpv.create_client("opening_errors", {MPV_EVENT_LOG_MESSAGE});
    // A server's refusal is a warning.
    if (log && mpv.lib().mpv_request_log_messages((*log)->handle(), "warn") >= 0) return *std::move(log);
    platform::log_warn("mpv", "nothing tells why a link does not open");
    return nullptr;
}

void OpeningFailure::hide_words() { cause = segment.empty() ? "" : no_segments; }

OpeningFailure failure_of(const Mpv& log, const mpv_event_end_file& end) {
    std::string segment;
    bool is_mixed = false;
    std::string networks;
    std::string ytdlps;
    for (;;) {
        const mpv_event& event = *log.lib().mpv_wait_event(log.handle(), 0);
        if (event.event_id == MPV_EVENT_NONE || event.event_id == MPV_EVENT_SHUTDOWN) break;
        if (event.event_id != MPV_EVENT_LOG_MESSAGE) continue;
        const auto& line = *static_cast<mpv_event_log_message*>(event.data);
        const std::string_view text = trim(line.text);
        // A camera's refusal: "rtsp: method DESCRIBE failed: 401 Unauthorized".
        const bool is_of_network = line.prefix == "ffmpeg"sv || text.starts_with("rtsp: method ");
        const bool tells_cause = !last_part(text).contains("://") && !text.contains("Will reconnect at");
        if (is_of_network && tells_cause) networks = last_part(text);
        constexpr std::string_view refused = "hls: Error when loading first segment '";
        if (line.prefix == "ffmpeg/demuxer"sv && text.starts_with(refused))
            segment = text.substr(refused.size(), text.size() - refused.size() - 1);
        // FFmpeg itself refuses films that are named otherwise than it expects, and mpv plays them one by
        // one.
        if (line.prefix == "ffmpeg/demuxer"sv && text.contains("mismatches allowed extensions"))
            is_mixed = true;
        if (line.prefix != "ytdl_hook"sv) continue;
        constexpr std::string_view error = "ERROR: ";
        // Both have tried to read the link, and mpv needs fewer words to say what came of it.
        const bool adds_nothing = !networks.empty() && text.contains("Unable to download webpage");
        if (text.starts_with(error) && !adds_nothing)
            ytdlps = "yt-dlp: " + std::string(words_of_ytdlp(text.substr(error.size())));
        if (text.contains("failed: not found") && networks.empty())
            ytdlps = "web videos need yt-dlp, which is not installed";
    }
    if (end.reason == MPV_END_FILE_REASON_REDIRECT && !segment.empty() && !is_mixed &&
        !is_named_as_list(segment))
        return {.cause = networks.empty() ? no_segments : lossy_utf8(networks),
                .segment = lossy_utf8(segment)};
    // The second: a server may give an HLS film's list of lists alone.
    if (!has_failed_to_open(end) && end.error != MPV_ERROR_NOTHING_TO_PLAY) return {};
    return {.cause = lossy_utf8(ytdlps.empty() ? networks : ytdlps), .segment = {}};
}

}  // namespace qv::windows
