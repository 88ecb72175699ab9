#include "src/media/ffmpeg/cache_trim.h"

#include <chrono>
#include <vector>

#include "platform/files.h"
#include "src/media/cache/eviction.h"

namespace qv::media {

namespace fs = std::filesystem;
using platform::FileKind;
using platform::FolderEntry;

namespace {

constexpr std::chrono::hours abandoned_part_age{1};

bool counts_toward_budget(const FolderEntry& entry) {
    if (!entry.is(FileKind::file) || entry.name().starts_with('.')) return false;
    return entry.path.extension() != ".part" ||
           entry.info->modified <= std::chrono::system_clock::now() - abandoned_part_age;
}

}  // namespace

void trim_cache_folder(const fs::path& folder, std::uint64_t byte_budget,
                       const std::function<bool(const fs::path&)>& is_in_use) {
    std::vector<FolderEntry> files;
    for (const fs::path& place : {folder, folder / ".private"}) {
        for (FolderEntry& entry : platform::readable_entries(place)) {
            if (counts_toward_budget(entry)) files.push_back(std::move(entry));
        }
    }
    evict_oldest_files(std::move(files), byte_budget, is_in_use);
}

}  // namespace qv::media
