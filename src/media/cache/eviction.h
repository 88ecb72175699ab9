// How every cache folder is held to its size: the least recently written files go first.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <vector>

#include "platform/files.h"

namespace qv::media {

// Deletes some of `files`, which all have their `info`, until the rest fits `max_bytes`. Those that must
// stay, or cannot be deleted, still count. Blocks.
void evict_oldest_files(std::vector<platform::FolderEntry> files, std::uint64_t max_bytes,
                        const std::function<bool(const std::filesystem::path&)>& must_stay);

}  // namespace qv::media
