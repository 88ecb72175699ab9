// A file, or a folder with all that lies below it. Links are not followed. Blocks; any thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>

#include "platform/files.h"

namespace qv::platform {

// `top` comes first, and each folder before what is in it. Ends early, and returns false, when `visit` does.
bool visit_tree(const FolderEntry& top, const std::function<bool(const FolderEntry& entry)>& visit);

// The sum of the files' lengths. What cannot be read counts as 0.
std::uint64_t directory_tree_size(const std::filesystem::path& path);

// The sum of what `measure` returns for each file and its length.
using FileMeasure = std::function<std::uint64_t(const std::filesystem::path& file, std::uint64_t length)>;
std::uint64_t directory_tree_size(const std::filesystem::path& path, const FileMeasure& measure);

}  // namespace qv::platform
