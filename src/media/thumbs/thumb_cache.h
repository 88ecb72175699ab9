// The folder of storyboard files, at most 256 MiB. Any thread; everything blocks on the disk.
#pragma once

#include <cstddef>
#include <filesystem>
#include <optional>
#include <string>

#include "src/media/cache/cache_files.h"
#include "src/media/cache/cache_store.h"
#include "src/media/thumbs/thumb_file.h"

namespace qv::media {

class ThumbCache {
public:
    explicit ThumbCache(CacheStore& store) : store_(store) {}

    CacheGeneration generation() const { return store_.generation(); }

    // Named by the film's path, size and time, so a changed film has another, and by how cells are made.
    // Nothing for what is private or no local file.
    std::optional<std::filesystem::path> thumb_file_path(const std::string& source);

    static std::optional<ThumbFile> read(const std::filesystem::path& path);

    // False when the source was forgotten after the job began, or is private.
    Result<bool> write(const std::filesystem::path& path, const ThumbFile& file, const CacheJob& job);

    // Deletes the files of a source, also those of its earlier versions.
    void remove(const CacheStore::Lock& lock, const std::string& source);
    // Damaged files go as well. Returns how many were deleted.
    std::size_t remove_where(const CacheStore::Lock& lock, const SourceFilter& filter);
    void clear(const CacheStore::Lock& lock);

private:
    CacheStore& store_;
};

}  // namespace qv::media
