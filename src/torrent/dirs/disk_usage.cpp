#include "src/torrent/dirs/disk_usage.h"

#include <algorithm>

#include "platform/file_tree.h"
#include "platform/files.h"
#include "platform/open_file.h"

namespace qv::torrent {

namespace fs = std::filesystem;
using platform::FileKind;

std::uint64_t allocated_file_size(const fs::path& path, std::uint64_t length) {
    const auto file = platform::File::open(path, platform::OpenFor::reading);
    return file ? std::min(file->data_size().value_or(length), length) : length;
}

std::uint64_t size_on_disk(const fs::path& path) {
    return platform::directory_tree_size(path, allocated_file_size);
}

std::uint64_t remove_named_files(const fs::path& folder, const std::set<std::string>& names) {
    std::uint64_t freed = 0;
    for (const auto& entry : platform::readable_entries(folder)) {
        if (entry.is(FileKind::folder)) {
            freed += remove_named_files(entry.path, names);
            static_cast<void>(platform::remove_empty_folder(entry.path));  // one with files left stays
        } else if (entry.is(FileKind::file) && names.contains(entry.name())) {
            const std::uint64_t size = allocated_file_size(entry.path, entry.info->size);
            if (platform::remove_file(entry.path)) freed += size;
        }
    }
    return freed;
}

}  // namespace qv::torrent
