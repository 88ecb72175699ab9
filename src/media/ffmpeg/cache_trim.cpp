#include "src/media/ffmpeg/cache_trim.h"

#include <algorithm>
#include <chrono>
#include <vector>

#include "platform/files.h"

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

std::uint64_t directory_tree_size(const fs::path& path) {
    const auto info = platform::file_info(path, platform::Links::keep);
    if (!info || info->kind == FileKind::link) return 0;
    if (info->kind != FileKind::folder) return info->size;
    std::uint64_t total = 0;
    for (const FolderEntry& entry : platform::readable_entries(path)) {
        total += entry.is(FileKind::file) ? entry.info->size : directory_tree_size(entry.path);
    }
    return total;
}

void trim_cache_folder(const fs::path& folder, std::uint64_t byte_budget,
                       const std::function<bool(const fs::path&)>& is_in_use) {
    std::vector<FolderEntry> files;
    std::uint64_t total = 0;
    for (const fs::path& place : {folder, folder / ".private"}) {
        for (FolderEntry& entry : platform::readable_entries(place)) {
            if (!counts_toward_budget(entry)) continue;
            total += entry.info->size;
            files.push_back(std::move(entry));
        }
    }
    std::ranges::stable_sort(files, {}, [](const FolderEntry& file) { return file.info->modified; });
    for (const FolderEntry& file : files) {
        if (total <= byte_budget) break;
        if (!is_in_use(file.path) && platform::remove_file(file.path)) total -= file.info->size;
    }
}

}  // namespace qv::media
