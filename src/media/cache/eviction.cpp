#include "src/media/cache/eviction.h"

#include <algorithm>

namespace qv::media {

using platform::FolderEntry;

void evict_oldest_files(std::vector<FolderEntry> files, std::uint64_t max_bytes,
                        const std::function<bool(const std::filesystem::path&)>& must_stay) {
    std::uint64_t total = 0;
    for (const FolderEntry& file : files) total += file.info->size;
    if (total <= max_bytes) return;
    std::ranges::stable_sort(files, {}, [](const FolderEntry& file) { return file.info->modified; });
    for (const FolderEntry& file : files) {
        if (!must_stay(file.path) && platform::remove_file(file.path)) total -= file.info->size;
        if (total <= max_bytes) return;
    }
}

}  // namespace qv::media
