// The size of a file, or of all files below a folder. Links are neither followed nor counted, and what cannot
// be read counts as 0. Blocks; any thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>

namespace qv::platform {

// The sum of the files' lengths.
std::uint64_t directory_tree_size(const std::filesystem::path& path);

// The sum of what `measure` returns for each file and its length.
using FileMeasure = std::function<std::uint64_t(const std::filesystem::path& file, std::uint64_t length)>;
std::uint64_t directory_tree_size(const std::filesystem::path& path, const FileMeasure& measure);

}  // namespace qv::platform
