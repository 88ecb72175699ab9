// How much of a torrent's sparse files has arrived. Links are never followed, counted or deleted, and what
// cannot be read is skipped. All of it blocks; any thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <set>
#include <string>

namespace qv::torrent {

// The bytes of a file that are no holes; its whole `length` when that cannot be told.
std::uint64_t allocated_file_size(const std::filesystem::path& path, std::uint64_t length);

// The same for a file or a whole tree.
std::uint64_t size_on_disk(const std::filesystem::path& path);

// Deletes the files of these names at any depth, and the subfolders that end up empty. Returns the bytes
// freed.
std::uint64_t remove_named_files(const std::filesystem::path& folder, const std::set<std::string>& names);

}  // namespace qv::torrent
