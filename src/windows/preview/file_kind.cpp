#include "src/windows/preview/file_kind.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <memory>
#include <span>
#include <string_view>
#include <system_error>
#include <utility>

#include "base/text.h"
#include "platform/interruptible.h"
#include "src/media/disk_wait.h"
#include "src/media/media_source.h"
#include "src/media/probes/keyframe_index.h"
#include "src/media/real_paths.h"
#include "src/windows/preview/preview_log.h"

namespace qv::windows {

namespace {

using namespace std::chrono_literals;

constexpr double high_frame_rate = 48;
constexpr double sparse_gap = 4;  // in seconds
constexpr std::size_t logged_keyframes = 6;
constexpr auto disk_timeout = 1s;
constexpr auto longest_pause_in_writing = 10s;

// A class reaches up to 1.2 times its pixels.
const char* size_class(std::int64_t pixels) {
    constexpr std::pair<const char*, std::int64_t> classes[] = {
        {"720p", 1280 * 720}, {"1080p", 1920 * 1080}, {"1440p", 2560 * 1440}, {"2160p", 3840 * 2160}};
    for (const auto& [name, usual] : classes) {
        if (5 * pixels <= 6 * usual) return name;
    }
    return "4320p";
}

// "yuv420p10le" and "p010" have 10 bits; "p016" holds 12.
unsigned bit_depth(std::string_view format) {
    while (format.ends_with("le")) format.remove_suffix(2);
    while (format.ends_with("be")) format.remove_suffix(2);
    const std::size_t letter = format.find_last_not_of("0123456789");
    if (letter == std::string_view::npos || format[letter] != 'p') return 8;
    const unsigned depth = parse_number<unsigned>(format.substr(letter + 1)).value_or(8);
    if (depth == 16) return 12;
    return depth > 8 && depth < 16 ? depth : 8;
}

// The hover has hold of playback, whose end would wait for a disk that is silent.
media::RealPaths& disk() {
    static auto& disk = *new media::RealPaths(disk_timeout);
    return disk;
}

}  // namespace

Result<PreviewSource> classify_preview_source(const std::string& source) {
    if (const auto file = media::path_of_source(source)) {
        const auto found = disk().ask(*file, media::is_file_that_answers);
        if (!found) return fail(found.error().with_context("this hover"));
        if (*found) return PreviewSource::file;
    } else if (is_one_of(ascii_lower(media::address_scheme(source)), "http", "https")) {
        if (media::classify_media_source(ascii_lower(source)) != media::MediaSourceKind::torrent)
            return PreviewSource::link;
    }
    return fail("the preview core opens local files and links only");
}

std::optional<std::string> address_of_growing_file(const std::string& source) {
    const auto file = media::path_of_source(source);
    const auto size = std::make_shared<std::uintmax_t>(0);  // which a late answer may still set
    const auto is_growing = [size](const std::filesystem::path& path) {
        std::error_code error;
        const auto written = std::filesystem::last_write_time(path, error);
        if (!error) *size = std::filesystem::file_size(path, error);
        return !error && std::chrono::abs(std::filesystem::file_time_type::clock::now() - written) <
                             longest_pause_in_writing;
    };
    if (!file || !disk().ask(*file, is_growing).value_or(false)) return std::nullopt;
    return fmt::format("slice://0-{}@{}", *size, file->native());
}

std::optional<double> typical_keyframe_gap(std::vector<double> times) {
    if (times.size() < 3) return std::nullopt;
    std::ranges::sort(times);
    std::vector<double> gaps;
    for (std::size_t i = 1; i < times.size(); ++i) {
        if (times[i] > times[i - 1]) gaps.push_back(times[i] - times[i - 1]);
    }
    if (gaps.empty()) return std::nullopt;
    std::ranges::sort(gaps);
    return gaps[9 * (gaps.size() - 1) / 10];
}

namespace {

std::optional<double> read_gap_from_index(const std::string& path, const std::stop_token& cancel) {
    const media::ReadLimits limits{.cancelled = [cancel] { return cancel.stop_requested(); }};
    auto index = media::read_keyframe_index(path, std::make_shared<media::ReadGuard>(limits));
    if (!index) return std::nullopt;
    std::vector<std::string> first;
    for (const double time : std::span(index->times).first(std::min(index->times.size(), logged_keyframes)))
        first.push_back(shortest_decimal_with_point(time));
    trace_preview("keyframes in the index of stream {}: {} (first [{}])", index->stream, index->times.size(),
                  fmt::join(first, ", "));
    return typical_keyframe_gap(std::move(index->times));
}

}  // namespace

// A share that has just answered may go silent at any moment.
std::optional<double> read_keyframe_gap(const std::string& path, const std::stop_token& cancel) {
    const auto read = [path, cancel] { return read_gap_from_index(path, cancel); };
    return platform::run_until_stopped("keyframes", cancel, 0s, read).value_or(std::nullopt);
}

VideoFormat video_format_of(const Mpv& core) {
    std::string pixel_format = core.text("video-params/hw-pixelformat").value_or("");
    if (pixel_format.empty()) pixel_format = core.text("video-params/pixelformat").value_or("");
    return {core.text("video-format").value_or(""), core.integer("video-params/w"),
            core.integer("video-params/h"), std::move(pixel_format), core.number("container-fps")};
}

std::optional<std::string> file_kind(const VideoFormat& video, std::optional<double> keyframe_gap) {
    if (video.codec.empty() || video.width <= 0 || video.height <= 0) return std::nullopt;
    return fmt::format("{} {} {}-bit{}{}", video.codec, size_class(video.width * video.height),
                       bit_depth(video.pixel_format), video.frame_rate >= high_frame_rate ? " hfr" : "",
                       keyframe_gap > sparse_gap ? " sparse" : "");
}

}  // namespace qv::windows
