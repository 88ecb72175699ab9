// What both storages on the file system share.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <span>
#include <string_view>

#include "base/result.h"
#include "engine/torrent/storage/torrent_storage.h"
#include "platform/open_file.h"

namespace qv::engine {

using FileOperation = std::function<Result<>(const platform::File&)>;

// Reads and writes plain files; how it comes by an open file is up to the subclass.
class DiskStorage : public TorrentStorage {
public:
    Result<> pread_exact(std::size_t file, std::uint64_t offset, std::span<std::uint8_t> buffer) final;
    Result<> pwrite_all(std::size_t file, std::uint64_t offset, ByteView bytes) final;
    Result<> ensure_file_length(std::size_t file, std::uint64_t length) final;

private:
    virtual Result<> access(std::size_t file, const FileOperation& operation) = 0;
};

// Opens it for reading and writing, or for reading alone where this user may do no more: another user's film
// in a shared folder.
Result<platform::File> open_torrent_file(const std::filesystem::path& path, platform::OpenFor writing);

// Creates the file and the folders above it, and opens it like that. Without `allow_overwrite`
// a failure has the context `create_failure` and the quoted path.
Result<platform::File> create_torrent_file(const std::filesystem::path& path, bool allow_overwrite,
                                           std::string_view create_failure);

// False when the folder holds something and stays. A link to a folder is refused.
Result<bool> remove_folder_if_empty(const std::filesystem::path& path);

}  // namespace qv::engine
