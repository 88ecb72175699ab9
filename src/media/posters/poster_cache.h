// The folder of posters. A poster is the still picture of a library item, kept under an id that the interface
// chooses. Any thread; everything blocks on the disk. Only the interface bounds the folder: it tells
// `keep_only` which ids its library still has.
//
// A store succeeds and returns false when the source is private, or it or the id was forgotten after the job
// began.
#pragma once

#include <cstddef>
#include <filesystem>
#include <span>
#include <string>
#include <string_view>

#include "src/media/cache/cache_files.h"
#include "src/media/cache/cache_store.h"
#include "src/media/posters/poster_file.h"

namespace qv::media {

enum class PosterOrigin : std::uint8_t {
    decoded,  // gives way to a poster that is there
    chosen,   // by the viewer; replaces it
};

class PosterCache {
public:
    explicit PosterCache(CacheStore& store) : store_(store) {}

    CacheGeneration generation() const { return store_.generation(); }

    // The JPEG as it was stored.
    Result<Bytes> load(std::string_view id);
    Result<bool> store(std::string_view id, std::string_view source, ByteView jpeg, PosterOrigin origin,
                       const CacheJob& job);

    // The memory that a file gives no picture. It holds until the file changes or the id gets a poster.
    bool has_marker(std::string_view id, const PosterFileKey& key) const;
    Result<bool> store_marker(std::string_view id, const PosterFileKey& key, const CacheJob& job);

    void forget(std::string_view id);
    // These return how many files were deleted.
    std::size_t forget_links();
    std::size_t keep_only(std::span<const std::string> ids);
    // Files that name no source go as well.
    std::size_t remove_where(const CacheStore::Lock& lock, const SourceFilter& filter);

private:
    std::filesystem::path path_of(std::string_view id, PosterFileKind kind) const;
    Result<CacheWrite> prepare_write(std::string_view id, PosterFileKind kind, std::string_view source,
                                     const CacheJob& job);

    CacheStore& store_;
};

}  // namespace qv::media
