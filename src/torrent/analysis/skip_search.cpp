#include "src/torrent/analysis/skip_search.h"

#include "net/on_pool.h"
#include "src/media/services/media_services.h"
#include "src/torrent/analysis/window_source.h"

bool qv::JsonForm<qv::torrent::FileIndex>::read(JsonReader& reader, const Json& from,
                                                torrent::FileIndex& to) {
    if (!from.is_integer()) return reader.wrong_type(from, "usize");
    const auto value = from.as_u64();
    if (!value) return reader.wrong_value(from, "usize");
    to.value = *value;
    return true;
}

namespace qv::torrent {
namespace {

using namespace std::chrono_literals;
using media::SoundWindow;

constexpr auto prefetch_timeout = 600s;

WindowRequest window_request(const SkipRequest& request, const FileRef& file) {
    return {file.info_hash, file.index.value, request.duration, request.sound};
}

SkipSearch::Found run_skip_analysis(const std::shared_ptr<media::MediaServices>& media,
                                    const WindowFile& episode, const std::vector<WindowFile>& others,
                                    SoundWindow sound, media::CacheGeneration began) {
    std::vector<media::FingerprintSource> neighbours;
    for (const WindowFile& other : others) neighbours.push_back(torrent_part_source(other));
    return media::find_skip_range(media->fingerprints, torrent_part_source(episode), neighbours, sound,
                                  began);
}

}  // namespace

SkipSearch::StopTest SkipSearch::begin_search() {
    return [latest = generation_, own = ++*generation_, deadline = net::time_after(prefetch_timeout)] {
        return *latest != own || net::now() >= deadline;
    };
}

net::Task<SkipSearch::Found> SkipSearch::find(SkipRequest request) {
    const StopTest should_stop = begin_search();
    const auto began = media_->store.generation();  // what is forgotten from now on leaves no fingerprint
    if (request.others.empty()) co_return std::nullopt;
    const WindowRequest own = window_request(request, request.file);
    QV_CO_TRY(const auto episode, co_await prefetch_file_window(torrents_, own, should_stop));
    if (!episode) co_return std::nullopt;

    if (request.sound == SoundWindow::ending) {
        std::vector<WindowFile> downloaded;
        bool has_first = false;
        for (const FileRef& other : request.others) {
            const auto file = downloaded_window_file(*torrents_, window_request(request, other));
            if (file) downloaded.push_back(*file);
            if (file && &other == &request.others.front()) has_first = true;
        }
        QV_CO_TRY(const auto found, co_await net::on_pool(run_skip_analysis, media_, *episode, downloaded,
                                                          request.sound, began));
        if (found || has_first) co_return found;
    }
    co_return co_await compare_with_first(request, *episode, should_stop, began);
}

net::Task<SkipSearch::Found> SkipSearch::compare_with_first(SkipRequest request, WindowFile episode,
                                                            StopTest should_stop,
                                                            media::CacheGeneration began) {
    WindowRequest wanted = window_request(request, request.others.front());
    QV_CO_TRY(const auto first, co_await prefetch_file_window(torrents_, wanted, should_stop));
    if (!first) co_return std::nullopt;
    const std::vector<WindowFile> others(1, *first);
    QV_CO_TRY(const auto found,
              co_await net::on_pool(run_skip_analysis, media_, episode, others, request.sound, began));
    if (request.ahead && request.sound == SoundWindow::opening) {
        wanted = window_request(request, request.file);
        wanted.sound = SoundWindow::ending;
        net::spawn(
            prefetch_file_window(torrents_, wanted, should_stop));  // the search for them meets any failure
    }
    co_return found;
}

}  // namespace qv::torrent
