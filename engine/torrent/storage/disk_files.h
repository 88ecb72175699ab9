// The file operations that both storages on the file system share.
#pragma once

#include <cstdint>
#include <filesystem>
#include <span>
#include <string_view>

#include "base/result.h"
#include "platform/open_file.h"

namespace qv::engine {

// Creates the file and the folders above it, and opens it for reading and writing. Without `allow_overwrite`
// a failure has the context `create_failure` and the quoted path.
Result<platform::File> create_torrent_file(const std::filesystem::path& path, bool allow_overwrite,
                                           std::string_view create_failure);

// Fails with "eof" when the file ends before the buffer is full.
Result<> read_exact_at(const platform::File& file, std::uint64_t offset, std::span<std::uint8_t> buffer);

// False when the folder holds something and stays. A link to a folder is refused.
Result<bool> remove_folder_if_empty(const std::filesystem::path& path);

}  // namespace qv::engine
