#include "src/media/cache/cache_files.h"

#include <fmt/core.h>

#include <atomic>
#include <chrono>
#include <vector>

#include "platform/clock.h"
#include "platform/paths.h"
#include "platform/program.h"
#include "src/media/cache/eviction.h"
#include "src/media/media_source.h"
#include "src/media/private_media.h"

namespace qv::media {
namespace {

namespace fs = std::filesystem;

constexpr std::chrono::minutes abandoned_after{10};

bool is_temporary(const fs::path& file) { return file.extension() == ".tmp"; }

}  // namespace

SourceFilter sources_under(const std::string& folder) { return private_source_filter({.paths = {folder}}); }

std::string cache_file_stem(std::string_view text) { return fmt::format("{:016x}", stable_str_hash(text)); }

std::int64_t modified_nanoseconds(const platform::FileInfo& source) {
    const auto time = std::chrono::floor<platform::HundredNanoseconds>(source.modified.time_since_epoch());
    return std::chrono::nanoseconds(time).count();
}

fs::path new_temporary_path(const fs::path& folder, std::string_view source) {
    static std::atomic<std::uint64_t> counter{0};
    return folder / fmt::format("{}.{}-{}.tmp", cache_file_stem(source), platform::process_id(), counter++);
}

bool remove_cache_file(const fs::path& file) { return platform::remove_file(file).has_value(); }

std::size_t remove_cache_files(const fs::path& folder,
                               const std::function<bool(const fs::path&)>& should_go) {
    std::size_t count = 0;
    for (const fs::path& file : platform::paths_in(folder))
        if (should_go(file) && remove_cache_file(file)) ++count;
    return count;
}

void remove_temporaries_of(const fs::path& folder, std::string_view source) {
    const std::string prefix = cache_file_stem(source) + ".";
    remove_cache_files(folder, [&](const fs::path& file) {
        return is_temporary(file) && file.filename().native().starts_with(prefix);
    });
}

void remove_foreign_temporaries(const fs::path& folder) {
    const std::string own_mark = fmt::format(".{}-", platform::process_id());
    remove_cache_files(folder, [&](const fs::path& file) {
        return is_temporary(file) && !file.filename().native().contains(own_mark);
    });
}

void enforce_cache_folder_limit(const fs::path& keep, std::uint64_t max_bytes) {
    const auto now = std::chrono::system_clock::now();
    std::vector<platform::FolderEntry> files;
    for (platform::FolderEntry& entry : platform::readable_entries(keep.parent_path())) {
        if (!entry.info) continue;
        if (is_temporary(entry.path) && entry.info->modified < now - abandoned_after)
            remove_cache_file(entry.path);
        if (entry.path.extension() == keep.extension()) files.push_back(std::move(entry));
    }
    evict_oldest_files(std::move(files), max_bytes,
                       [&](const fs::path& file) { return platform::same_path(file, keep); });
}

}  // namespace qv::media
