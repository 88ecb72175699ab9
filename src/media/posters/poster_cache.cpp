#include "src/media/posters/poster_cache.h"

#include <algorithm>
#include <set>

#include "platform/files.h"
#include "src/media/cache/link_marks.h"

namespace qv::media {
namespace {

namespace fs = std::filesystem;

constexpr std::uint64_t max_file_bytes = std::uint64_t{16} << 20;
constexpr const char* picture_extension = ".qvp";
constexpr const char* marker_extension = ".qvx";
constexpr const char* links_tag = "network";
constexpr const char* no_folder = "no cache directory";

std::string tag_of(std::string_view id) { return "poster:" + std::string(id); }

// Empty, which parses as nothing, when it cannot be read.
std::string content_of(const fs::path& file) {
    return platform::read_file(file, max_file_bytes).value_or("");
}

std::optional<ByteView> picture_in(const std::string& content) {
    const auto file = parse_poster_file(content);
    if (!file || file->kind != PosterFileKind::picture) return std::nullopt;
    return file->payload;
}

}  // namespace

fs::path PosterCache::path_of(std::string_view id, PosterFileKind kind) const {
    const char* extension = kind == PosterFileKind::picture ? picture_extension : marker_extension;
    return store_.folder(CacheKind::posters) / (cache_file_stem(id) + extension);
}

Result<CacheWrite> PosterCache::prepare_write(std::string_view id, PosterFileKind kind,
                                              std::string_view source, const CacheJob& job) {
    if (!store_.make_folder(CacheKind::posters)) return fail(no_folder);
    CacheWrite write{.target = path_of(id, kind), .job = job, .sources = {source}, .tags = {tag_of(id)}};
    if (is_network_source(source)) write.tags.emplace_back(links_tag);
    return write;
}

Result<Bytes> PosterCache::load(std::string_view id) {
    if (!store_.make_folder(CacheKind::posters)) return fail(no_folder);
    const auto content = platform::read_file(path_of(id, PosterFileKind::picture), max_file_bytes);
    if (!content) return fail("no saved poster");
    const auto jpeg = picture_in(*content);
    if (!jpeg) return fail("unreadable poster");
    return Bytes(jpeg->begin(), jpeg->end());
}

Result<bool> PosterCache::store(std::string_view id, std::string_view source, ByteView jpeg,
                                PosterOrigin origin, const CacheJob& job) {
    QV_TRY(auto write, prepare_write(id, PosterFileKind::picture, source, job));
    if (origin == PosterOrigin::decoded) {
        write.keep_existing = [&write] { return picture_in(content_of(write.target)).has_value(); };
    }
    QV_TRY(
        const bool installed,
        store_.install(write, build_poster_file({PosterFileKind::picture, without_secrets(source), jpeg})));
    if (installed && origin == PosterOrigin::decoded) remove_cache_file(path_of(id, PosterFileKind::marker));
    return installed;
}

bool PosterCache::has_marker(std::string_view id, const PosterFileKey& key) const {
    return content_of(path_of(id, PosterFileKind::marker)) == ByteView(build_marker_file(key)).text();
}

Result<bool> PosterCache::store_marker(std::string_view id, const PosterFileKey& key, const CacheJob& job) {
    QV_TRY(const auto write, prepare_write(id, PosterFileKind::marker, key.source, job));
    return store_.install(write, build_marker_file(key));
}

void PosterCache::forget(std::string_view id) {
    CacheStore::Lock lock(store_);
    lock.note_forgotten_tag(tag_of(id));
    remove_cache_file(path_of(id, PosterFileKind::picture));
    remove_cache_file(path_of(id, PosterFileKind::marker));
}

std::size_t PosterCache::forget_links() {
    CacheStore::Lock lock(store_);
    lock.note_forgotten_tag(links_tag);
    return remove_where(lock, is_network_source);
}

std::size_t PosterCache::keep_only(std::span<const std::string> ids) {
    std::set<std::string> stems;
    for (const std::string& id : ids) stems.insert(cache_file_stem(id));
    return remove_cache_files(store_.folder(CacheKind::posters), [&](const fs::path& file) {
        return (file.extension() == picture_extension || file.extension() == marker_extension) &&
               !stems.contains(file.stem().native());
    });
}

std::size_t PosterCache::remove_where(const CacheStore::Lock& /*lock*/, const SourceFilter& filter) {
    return remove_cache_files(store_.folder(CacheKind::posters), [&](const fs::path& path) {
        const std::string content = content_of(path);
        const auto file = parse_poster_file(content);
        if (!file || filter(file->source)) return true;
        const std::string source = without_secrets(file->source);
        if (source != file->source)  // an earlier version has written the link
            static_cast<void>(platform::replace_file(
                path, build_poster_file({file->kind, source, file->payload}), {.durable = false}));
        return false;
    });
}

}  // namespace qv::media
