#include "src/media/cache/cache_store.h"

#include <algorithm>
#include <utility>

#include "base/assert.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/threads.h"
#include "src/media/cache/cache_files.h"
#include "src/media/private_media.h"

namespace qv::media {

namespace fs = std::filesystem;

fs::path CacheStore::folder(CacheKind kind) const {
    switch (kind) {
        case CacheKind::thumbs: return root_ / "thumbs";
        case CacheKind::posters: return root_ / "posters";
        case CacheKind::intro: return root_ / "intro";
        case CacheKind::subtitles: return root_ / "subtitles";
    }
    return root_;
}

std::optional<fs::path> CacheStore::make_folder(CacheKind kind) {
    std::call_once(swept_, [this] {
        std::vector<fs::path> folders;
        for (const CacheKind each : all_cache_kinds) folders.push_back(folder(each));
        const auto started = platform::start_detached_thread("cache-sweep", [folders = std::move(folders)] {
            std::ranges::for_each(folders, remove_foreign_temporaries);
        });
        if (!started) platform::log_warn("media", "the caches are not swept: {}", started.error().message());
    });
    fs::path path = folder(kind);
    if (!platform::create_folders(path, platform::Access::owner_only)) return std::nullopt;
    return path;
}

bool CacheStore::ForgetTable::refuses(const CacheWrite& write) const {
    PrivateMediaList forgotten;
    for (const auto& [source, generation] : sources) {
        if (generation > write.job.began) forgotten.paths.push_back(source);
    }
    const SourceFilter was_forgotten =
        forgotten.paths.empty() ? [](std::string_view) { return false; } : private_source_filter(forgotten);
    const auto source_is_refused = [&](std::string_view source) {
        return is_private_media(source) || was_forgotten(source);
    };
    const auto tag_is_refused = [&](const std::string& tag) {
        const auto entry = tags.find(tag);
        return entry != tags.end() && entry->second > write.job.began;
    };
    return write.job.began < cleared || std::ranges::any_of(write.sources, source_is_refused) ||
           std::ranges::any_of(write.tags, tag_is_refused) || is_hidden_after_move(write.job.film);
}

// The disks are asked without the lock, for they may take seconds and the interface may wait for it. What is
// forgotten or becomes private meanwhile makes it ask again.
bool CacheStore::unless_refused(const CacheWrite& write, const std::function<bool()>& act) {
    for (;;) {
        const PrivateMediaList privacy = private_media();
        const auto [forgotten, asked] = [this] {
            const Lock lock(*this);
            return std::pair(forgotten_, generation());
        }();
        if (forgotten.refuses(write)) return false;
        const Lock lock(*this);
        if (generation() != asked || private_media() != privacy) continue;
        return !(write.keep_existing && write.keep_existing()) && act();
    }
}

Result<bool> CacheStore::install(const CacheWrite& write, ByteView content) {
    QV_ASSERT(!write.sources.empty());
    // Asked beforehand too: what is private must not reach the disk even for a moment.
    if (!unless_refused(write, [] { return true; })) return false;

    const fs::path temporary = new_temporary_path(write.target.parent_path(), write.sources.front());
    QV_TRY(platform::create_file(temporary, content, platform::Access::owner_only));
    label_with_film(temporary, write.job.film);
    if (unless_refused(write, [&] { return platform::rename_path(temporary, write.target).has_value(); }))
        return true;
    remove_cache_file(temporary);
    return false;
}

void CacheStore::Lock::note_forgotten_source(std::string_view source) {
    store_.forgotten_.sources[std::string(source)] = ++store_.generation_;
}

void CacheStore::Lock::note_forgotten_tag(std::string tag) {
    store_.forgotten_.tags[std::move(tag)] = ++store_.generation_;
}

void CacheStore::Lock::note_cleared() { store_.forgotten_ = {.cleared = ++store_.generation_}; }

}  // namespace qv::media
