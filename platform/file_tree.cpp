#include "platform/file_tree.h"

#include <algorithm>

namespace qv::platform {

namespace fs = std::filesystem;

bool visit_tree(const FolderEntry& top, const std::function<bool(const FolderEntry& entry)>& visit) {
    if (!visit(top)) return false;
    if (!top.is(FileKind::folder)) return true;
    return std::ranges::all_of(readable_entries(top.path),
                               [&](const FolderEntry& entry) { return visit_tree(entry, visit); });
}

std::uint64_t directory_tree_size(const fs::path& path) {
    return directory_tree_size(path, [](const fs::path& /*file*/, std::uint64_t length) { return length; });
}

std::uint64_t directory_tree_size(const fs::path& path, const FileMeasure& measure) {
    std::uint64_t total = 0;
    visit_tree({path, file_info(path, Links::keep)}, [&](const FolderEntry& entry) {
        if (entry.is(FileKind::file)) total += measure(entry.path, entry.info->size);
        return true;
    });
    return total;
}

}  // namespace qv::platform
