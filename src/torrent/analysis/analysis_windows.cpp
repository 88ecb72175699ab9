#include "src/torrent/analysis/analysis_windows.h"

#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "base/text.h"
#include "engine/torrent/torrent_state/torrent_handle.h"
#include "net/race.h"

namespace qv::torrent {
namespace {

using namespace std::chrono_literals;

constexpr std::uint64_t margin = 8 << 20;
constexpr double bit_rate_headroom = 1.25;
constexpr auto stop_check_period = 1s;

struct WindowProgress {
    WindowFile file;
    std::optional<std::uint64_t> first_missing;  // a position in the file
};

std::optional<std::uint64_t> first_missing_byte(const std::vector<ByteRange>& windows,
                                                const std::vector<ByteRange>& downloaded) {
    for (const ByteRange& window : windows) {
        const auto range = std::ranges::upper_bound(downloaded, window.start, {}, &ByteRange::end);
        if (range == downloaded.end() || range->start > window.start) return window.start;
        if (range->end < window.end) return range->end;
    }
    return std::nullopt;
}

// Nothing while the torrent is not open, paused or live, or has no such file.
std::optional<WindowProgress> window_progress(const OpenTorrents& torrents, const WindowRequest& request) {
    const TorrentPtr torrent = torrents.find(ascii_lower(request.info_hash));
    if (!torrent || request.index >= torrent->info().files.size()) return std::nullopt;
    const auto have = torrent->torrent_have_bitfield();
    if (!have) return std::nullopt;
    const std::uint64_t size = torrent->info().files[request.index].length;
    const auto windows = analysis_windows(size, request.duration, request.sound);
    return WindowProgress{
        {torrent_file_path(*torrent, request.index), windows, size},
        first_missing_byte(windows, downloaded_ranges(torrent->info(), *have, request.index))};
}

}  // namespace

std::vector<ByteRange> analysis_windows(std::uint64_t size, double duration, media::SoundWindow sound) {
    if (size == 0 || !std::isfinite(duration) || duration <= 0) return {};
    const bool is_opening = sound == media::SoundWindow::opening;
    const double rate = static_cast<double>(size) / duration;
    const double estimate = rate * media::seconds_of(sound) * bit_rate_headroom;
    const auto span = to_integer<std::uint64_t>(std::ceil(estimate));
    // One end of the file has the margin, the other the span and the margin.
    if (span >= size || size - span <= 2 * margin) return {{0, size}};
    return {{0, margin + (is_opening ? span : 0)}, {size - margin - (is_opening ? 0 : span), size}};
}

std::optional<WindowFile> downloaded_window_file(const OpenTorrents& torrents, const WindowRequest& request) {
    const auto progress = window_progress(torrents, request);
    if (!progress || progress->first_missing || progress->file.windows.empty()) return std::nullopt;
    return progress->file;
}

net::Task<Result<std::optional<WindowFile>>> prefetch_file_window(std::shared_ptr<OpenTorrents> torrents,
                                                                  WindowRequest request,
                                                                  std::function<bool()> should_stop) {
    if (should_stop()) co_return std::nullopt;
    if (auto downloaded = downloaded_window_file(*torrents, request)) co_return downloaded;
    QV_CO_TRY(const TorrentPtr torrent,
              co_await torrents->select_file_and_resume(ascii_lower(request.info_hash), request.index));
    auto opened = co_await torrent->open_torrent_file_stream(request.index);
    QV_CO_TRY(auto stream, with_context(std::move(opened), "stream"));
    while (!should_stop()) {
        const auto progress = window_progress(*torrents, request);
        if (!progress) break;
        if (!progress->first_missing) co_return progress->file;
        QV_CO_TRY(with_context(stream.seek(static_cast<std::int64_t>(*progress->first_missing)), "seek"));
        const auto arrived = co_await net::with_timeout(stop_check_period, stream.read(1));
        if (!arrived && arrived.error().kind() != ErrorKind::timed_out) break;  // the torrent has stopped
    }
    co_return std::nullopt;
}

}  // namespace qv::torrent
