#include "src/torrent/dirs/disk_usage.h"

#include <algorithm>

#include "platform/files.h"
#include "platform/open_file.h"

namespace qv::torrent {
namespace {

namespace fs = std::filesystem;
using platform::FileKind;

std::uint64_t size_of(const fs::path& path, const Result<platform::FileInfo>& info) {
    if (!info) return 0;
    if (info->kind == FileKind::file) return allocated_file_size(path, info->size);
    if (info->kind != FileKind::folder) return 0;
    std::uint64_t total = 0;
    for (const auto& entry : platform::readable_entries(path)) total += size_of(entry.path, entry.info);
    return total;
}

}  // namespace

std::uint64_t allocated_file_size(const fs::path& path, std::uint64_t length) {
    const auto file = platform::File::open(path, platform::OpenFor::reading);
    return file ? std::min(file->data_size().value_or(length), length) : length;
}

std::uint64_t size_on_disk(const fs::path& path) {
    return size_of(path, platform::file_info(path, platform::Links::keep));
}

std::uint64_t remove_named_files(const fs::path& folder, const std::set<std::string>& names) {
    std::uint64_t freed = 0;
    for (const auto& entry : platform::readable_entries(folder)) {
        if (entry.is(FileKind::folder)) {
            freed += remove_named_files(entry.path, names);
            static_cast<void>(platform::remove_empty_folder(entry.path));  // one with files left stays
        } else if (entry.is(FileKind::file) && names.contains(entry.name())) {
            const std::uint64_t size = size_of(entry.path, entry.info);
            if (platform::remove_file(entry.path)) freed += size;
        }
    }
    return freed;
}

}  // namespace qv::torrent
