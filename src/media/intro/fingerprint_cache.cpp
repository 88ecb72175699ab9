#include "src/media/intro/fingerprint_cache.h"

#include "platform/files.h"
#include "platform/log.h"
#include "src/media/intro/fingerprint_file.h"
#include "src/media/media_source.h"
#include "src/media/private_media.h"

namespace qv::media {
namespace {

namespace fs = std::filesystem;

constexpr std::size_t max_in_memory = 8;
constexpr std::uint64_t max_folder_bytes = std::uint64_t{16} << 20;
// Three times the longest real one. Matching is quadratic at worst, so a forged file must not be much longer.
constexpr std::uint64_t max_file_bytes = std::uint64_t{128} << 10;

std::optional<FingerprintFile> read_fingerprint_file(const fs::path& path) {
    const auto bytes = platform::read_file(path, max_file_bytes);
    return bytes ? parse_fingerprint_file(*bytes) : std::nullopt;
}

}  // namespace

fs::path FingerprintCache::path_of(std::string_view key_text, SoundWindow window) const {
    const char* ending = window == SoundWindow::opening ? ".qv" : ".end.qv";
    return store_.folder(CacheKind::intro) / (cache_file_stem(key_text) + ending);
}

SharedFingerprint FingerprintCache::read_file(const FingerprintKey& key, SoundWindow window) {
    if (is_private_media(source_of_key_text(key.text))) return nullptr;
    const fs::path path = path_of(key.text, window);
    auto file = read_fingerprint_file(path);
    if (!file || file->key != key || file->fingerprint.items.empty()) return nullptr;
    static_cast<void>(platform::set_modified_now(path));  // at worst it is evicted early
    return std::make_shared<const AudioFingerprint>(std::move(file->fingerprint));
}

SharedFingerprint FingerprintCache::find(const FingerprintKey& key, SoundWindow window) {
    SharedFingerprint found = memory_.with([&](const auto& memory) {
        const auto entry = memory.find({key, window});
        return entry == memory.end() ? nullptr : entry->second;
    });
    if (found) return found;
    found = read_file(key, window);
    if (found) keep_in_memory(key, window, found);
    return found;
}

void FingerprintCache::keep_in_memory(const FingerprintKey& key, SoundWindow window,
                                      SharedFingerprint fingerprint) {
    memory_.with([&](auto& memory) {
        if (memory.size() >= max_in_memory) memory.clear();
        memory[{key, window}] = std::move(fingerprint);
    });
}

void FingerprintCache::write_file(const FingerprintKey& key, SoundWindow window,
                                  const AudioFingerprint& fingerprint, const CacheJob& job) {
    if (!store_.make_folder(CacheKind::intro)) return;
    const CacheWrite write{
        .target = path_of(key.text, window), .job = job, .sources = {key.text, source_of_key_text(key.text)}};
    const auto installed = store_.install(write, build_fingerprint_file(key, fingerprint));
    if (!installed)
        platform::log_warn("media", "a fingerprint was not saved: {}", installed.error().message());
    if (installed.value_or(false)) enforce_cache_folder_limit(write.target, max_folder_bytes);
}

void FingerprintCache::remove(const CacheStore::Lock& /*lock*/, const std::string& source) {
    const std::string name = cached_name(source);
    for (const std::string& key_text : {name, name + std::string(torrent_part_suffix)}) {
        remove_cache_file(path_of(key_text, SoundWindow::opening));
        remove_cache_file(path_of(key_text, SoundWindow::ending));
        remove_temporaries_of(store_.folder(CacheKind::intro), key_text);
    }
}

void FingerprintCache::remove_where(const CacheStore::Lock& /*lock*/, const SourceFilter& filter) {
    remove_cache_files(store_.folder(CacheKind::intro), [&](const fs::path& path) {
        if (path.extension() != ".qv") return false;
        const auto file = read_fingerprint_file(path);
        return !file || filter(source_of_key_text(file->key.text));
    });
}

void FingerprintCache::forget_keys_with_prefix(std::string_view prefix) {
    const auto matches = [prefix](std::string_view text) { return text.starts_with(prefix); };
    memory_.with([&](auto& memory) {
        std::erase_if(memory, [&](const auto& entry) { return matches(entry.first.first.text); });
    });
    remove_where(CacheStore::Lock(store_), matches);
}

}  // namespace qv::media
