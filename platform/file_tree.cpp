#include "platform/file_tree.h"

namespace qv::platform {

namespace fs = std::filesystem;

void visit_tree(const FolderEntry& top, const std::function<void(const FolderEntry& entry)>& visit) {
    visit(top);
    if (!top.is(FileKind::folder)) return;
    for (const FolderEntry& entry : readable_entries(top.path)) visit_tree(entry, visit);
}

std::uint64_t directory_tree_size(const fs::path& path) {
    return directory_tree_size(path, [](const fs::path& /*file*/, std::uint64_t length) { return length; });
}

std::uint64_t directory_tree_size(const fs::path& path, const FileMeasure& measure) {
    std::uint64_t total = 0;
    visit_tree({path, file_info(path, Links::keep)}, [&](const FolderEntry& entry) {
        if (entry.is(FileKind::file)) total += measure(entry.path, entry.info->size);
    });
    return total;
}

}  // namespace qv::platform
