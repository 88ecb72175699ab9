#include "src/media/services/media_services.h"

#include <algorithm>
#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <utility>

#include "base/text.h"
#include "base/text_parsing.h"
#include "platform/threads.h"
#include "src/media/cache/link_marks.h"
#include "src/media/media_source.h"

namespace qv::media {

namespace {

// Has `remove` delete what the filter picks. The filter asks the disks, and does so without the lock: they
// may take seconds, and the interface may wait for it.
template <class Remove>
std::size_t remove_picked(CacheStore& store, const SourceFilter& filter, const Remove& remove) {
    std::map<std::string, bool, std::less<>> sources;
    const std::size_t damaged = remove(CacheStore::Lock(store), [&](std::string_view source) {
        sources.emplace(source, false);
        return false;
    });
    for (auto& [source, picked] : sources) picked = filter(source);
    return damaged + remove(CacheStore::Lock(store), [&](std::string_view source) {
               const auto known = sources.find(source);
               return known == sources.end() ? filter(source) : known->second;
           });
}

// Some records name a link by its marks alone, or not at all, and a magnet link by its torrent. `names` are
// what the filter was made of.
SourceFilter including_links(const SourceFilter& filter, const std::vector<std::string>& names) {
    std::set<std::string, std::less<>> torrents;
    for (const std::string& name : names) torrents.insert(without_trackers(name));
    return [filter, torrents, picks_marks = link_marks_filter(filter, names)](std::string_view source) {
        if (take_prefix(source, link_record)) return source.empty() || picks_marks(source);
        return filter(source) || torrents.contains(source);
    };
}

}  // namespace

MediaServices::MediaServices(const std::filesystem::path& cache_folder) : store(cache_folder) {
    storyboards_.with([this](auto& all) { all.emplace_back(thumbs); });
}

Storyboard& MediaServices::storyboard() {
    return storyboards_.with([](auto& all) -> Storyboard& { return all.back(); });
}

Storyboard& MediaServices::storyboard_for(const std::string& source) {
    return storyboards_.with([&](std::deque<Storyboard>& all) -> Storyboard& {
        if (!all.back().is_stuck_on_other(source)) return all.back();
        // Without a thread it keeps its film open.
        static_cast<void>(
            platform::start_detached_thread("left-storyboard", [&left = all.back()] { left.close(); }));
        return all.emplace_back(thumbs);
    });
}

Result<> MediaServices::start_storyboard(Storyboard& board, Storyboard::Request request, double duration) {
    const std::string source = request.source;
    const std::uint64_t stops = request.stops;
    const auto started = board.start(std::move(request), duration);
    if (!storyboard().wants(source)) return started;
    Storyboard& in_use = storyboard_for(source);
    if (&in_use == &board) return started;
    auto again = in_use.request(source);  // first: a stop that comes from now on ends this one, too
    return board.stops() != stops ? started : in_use.start(std::move(again), duration);
}

void MediaServices::stop_storyboard() {
    storyboards_.with([](auto& all) { std::ranges::for_each(all, &Storyboard::stop_thread); });
}

std::size_t MediaServices::remove_named(const SourceFilter& filter) {
    // What a crash left half written names its source too.
    for (const CacheKind kind : all_cache_kinds) remove_foreign_temporaries(store.folder(kind));
    return remove_picked(store, filter, [this](const CacheStore::Lock& lock, const SourceFilter& picked) {
        posters.remove_where(lock, picked);
        fingerprints.remove_where(lock, picked);
        subtitles.remove_where(lock, picked);
        return thumbs.remove_where(lock, picked);
    });
}

std::size_t MediaServices::remove_moved(const FileFilter& is_of_moved_film) {
    std::size_t storyboard_count = 0;
    for (const CacheKind kind : all_cache_kinds) {
        const std::size_t count = remove_cache_files(store.folder(kind), is_of_moved_film);
        if (kind == CacheKind::thumbs) storyboard_count = count;
    }
    return storyboard_count;
}

void MediaServices::forget_cached_thumbs_and_fingerprints(const std::string& source) {
    CacheStore::Lock lock(store);
    lock.note_forgotten_source(source);
    thumbs.remove(lock, source);
    fingerprints.remove(lock, source);
}

void MediaServices::forget_thumbs_for_source(const std::filesystem::path& path) {
    const std::string source = path_text(path);
    const SourceFilter filter = sources_under(source);
    CacheStore::Lock(store).note_forgotten_source(source);
    if (forget_copies) forget_copies(filter, nullptr);
    remove_picked(store, filter, [this](const CacheStore::Lock& lock, const SourceFilter& picked) {
        fingerprints.remove_where(lock, picked);
        return std::size_t{0};
    });
}

std::size_t MediaServices::forget_under(const std::string& folder) {
    CacheStore::Lock(store).note_forgotten_source(folder);
    const SourceFilter filter = sources_under(folder);
    const std::size_t count = remove_named(including_links(filter, {folder}));
    const FileFilter is_of_moved_film =
        files_of_moved_films({.paths = {folder}});  // last, as it may take seconds
    if (forget_copies) forget_copies(filter, is_of_moved_film);
    return count + remove_moved(is_of_moved_film);
}

std::size_t MediaServices::forget_private(PrivateMediaList list) {
    const SourceFilter filter = forgotten_source_filter(list);
    if (!filter) return 0;
    const std::size_t count = remove_named(including_links(filter, list.paths));
    const FileFilter is_of_moved_film = files_of_moved_films(std::move(list));  // likewise
    if (forget_copies) forget_copies(filter, is_of_moved_film);
    if (forget_places) forget_places(filter, is_of_moved_film);
    return count + remove_moved(is_of_moved_film);
}

void MediaServices::clear() {
    screen_frame.sweep_poster_frame_files();
    CacheStore::Lock lock(store);
    lock.note_cleared();
    thumbs.clear(lock);
    for (const CacheKind kind : all_cache_kinds) {
        if (kind == CacheKind::thumbs) continue;
        remove_cache_files(store.folder(kind), [](const std::filesystem::path&) { return true; });
    }
}

}  // namespace qv::media
