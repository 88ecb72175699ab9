#include "src/media/thumbs/thumb_cache.h"

#include <fmt/core.h>

#include <chrono>

#include "base/digest.h"
#include "platform/open_file.h"
#include "src/media/media_source.h"
#include "src/media/private_media.h"

namespace qv::media {
namespace {

namespace fs = std::filesystem;

constexpr std::uint64_t max_folder_bytes = std::uint64_t{256} << 20;
// To be raised when cells come out differently, so that they are all made anew.
constexpr std::uint64_t cells_version = 2;

bool is_thumb_file(const fs::path& file) { return file.extension() == ".ktb"; }

std::optional<std::string> thumb_file_name(const std::string& source) {
    const auto film = platform::file_info(path_of_source(source).value_or(source));
    if (!film) return std::nullopt;
    SipHash13 key;
    key.update(cached_name(source)).update("\xff").update_integer(film->size);
    const auto seconds = std::chrono::floor<std::chrono::seconds>(film->modified.time_since_epoch()).count();
    if (seconds >= 0) key.update_integer(static_cast<std::uint64_t>(seconds));
    key.update_integer(cells_version);
    return fmt::format("{:016x}.ktb", key.finish());
}

bool begins_with(const fs::path& path, const Bytes& prefix) {
    const auto file = platform::File::open(path, platform::OpenFor::reading);
    Bytes head(prefix.size());
    return file && file->read_at(0, head).value_or(0) == head.size() && head == prefix;
}

}  // namespace

std::optional<fs::path> ThumbCache::thumb_file_path(const std::string& source) {
    if (is_private_media(source)) return std::nullopt;
    const auto name = thumb_file_name(source);
    if (!name) return std::nullopt;
    const auto folder = store_.make_folder(CacheKind::thumbs);
    if (!folder) return std::nullopt;
    return *folder / *name;
}

std::optional<ThumbFile> ThumbCache::read(const fs::path& path) {
    const auto bytes = platform::read_file(path, max_folder_bytes);
    return bytes ? parse_thumb_file(*bytes) : std::nullopt;
}

Result<bool> ThumbCache::write(const fs::path& path, const ThumbFile& file, const CacheJob& job) {
    QV_TRY(const bool installed,
           store_.install({.target = path, .job = job, .sources = {file.source}}, build_thumb_file(file)));
    if (installed) enforce_cache_folder_limit(path, max_folder_bytes);
    return installed;
}

void ThumbCache::remove(const CacheStore::Lock& /*lock*/, const std::string& source) {
    const fs::path folder = store_.folder(CacheKind::thumbs);
    const Bytes prefix = thumb_file_prefix(source);
    remove_cache_files(
        folder, [&](const fs::path& file) { return is_thumb_file(file) && begins_with(file, prefix); });
    remove_temporaries_of(folder, source);
}

std::size_t ThumbCache::remove_where(const CacheStore::Lock& /*lock*/, const SourceFilter& filter) {
    return remove_cache_files(store_.folder(CacheKind::thumbs), [&](const fs::path& path) {
        if (!is_thumb_file(path)) return false;
        const auto file = read(path);
        return !file || filter(file->source);
    });
}

void ThumbCache::clear(const CacheStore::Lock& /*lock*/) {
    remove_cache_files(store_.folder(CacheKind::thumbs), [](const fs::path& file) {
        return is_thumb_file(file) || file.extension() == ".tmp";
    });
}

}  // namespace qv::media
