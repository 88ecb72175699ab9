#include "platform/tree_size.h"

#include "platform/files.h"

namespace qv::platform {
namespace {

namespace fs = std::filesystem;

std::uint64_t size_of(const FolderEntry& entry, const FileMeasure& measure) {
    if (entry.is(FileKind::file)) return measure(entry.path, entry.info->size);
    if (!entry.is(FileKind::folder)) return 0;
    std::uint64_t total = 0;
    for (const FolderEntry& child : readable_entries(entry.path)) total += size_of(child, measure);
    return total;
}

}  // namespace

std::uint64_t directory_tree_size(const fs::path& path) {
    return directory_tree_size(path, [](const fs::path& /*file*/, std::uint64_t length) { return length; });
}

std::uint64_t directory_tree_size(const fs::path& path, const FileMeasure& measure) {
    return size_of({path, file_info(path, Links::keep)}, measure);
}

}  // namespace qv::platform
