#include "src/media/services/media_services.h"

#include <functional>
#include <map>

#include "base/text.h"

namespace qv::media {

std::size_t MediaServices::remove_where(const CacheStore::Lock& lock, const SourceFilter& filter) {
    // What a crash left half written names its source too.
    for (const CacheKind kind : {CacheKind::thumbs, CacheKind::intro})
        remove_foreign_temporaries(store.folder(kind));
    posters.remove_where(lock, filter);
    fingerprints.remove_where(lock, filter);
    return thumbs.remove_where(lock, filter);
}

void MediaServices::forget_cached_thumbs_and_fingerprints(const std::string& source) {
    CacheStore::Lock lock(store);
    lock.note_forgotten_source(source);
    thumbs.remove(lock, source);
    fingerprints.remove(lock, source);
}

void MediaServices::forget_thumbs_for_source(const std::filesystem::path& path) {
    const std::string source = path_text(path);
    CacheStore::Lock lock(store);
    lock.note_forgotten_source(source);
    fingerprints.remove_where(lock, sources_under(source));
}

std::size_t MediaServices::forget_under(const std::string& folder) {
    CacheStore::Lock lock(store);
    lock.note_forgotten_source(folder);
    return remove_where(lock, sources_under(folder));
}

std::size_t MediaServices::forget_private(PrivateMediaList list) {
    list.all = false;
    std::map<std::string, bool, std::less<>> sources;
    const std::size_t damaged = remove_where(CacheStore::Lock(store), [&](std::string_view source) {
        sources.emplace(source, false);
        return false;
    });

    // The disks are asked without the lock: they may take seconds, and the interface may wait for it.
    const SourceFilter is_private = private_source_filter(list);
    const auto is_forgotten = [&](std::string_view source) {
        // What was decoded of a playlist's segments is kept under the playlist's name.
        return is_private(source) || may_list_private_media(source, list, SilentFile::is_no_list);
    };
    for (auto& [source, forgotten] : sources) forgotten = is_forgotten(source);
    return damaged + remove_where(CacheStore::Lock(store), [&](std::string_view source) {
               const auto known = sources.find(source);
               return known == sources.end() ? is_forgotten(source) : known->second;
           });
}

void MediaServices::clear() {
    screen_frame.sweep_poster_frame_files();
    CacheStore::Lock lock(store);
    lock.note_cleared();
    for (const CacheKind kind : {CacheKind::intro, CacheKind::posters}) {
        remove_cache_files(store.folder(kind), [](const std::filesystem::path&) { return true; });
    }
    thumbs.clear(lock);
}

}  // namespace qv::media
