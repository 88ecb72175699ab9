// The folder of downloaded subtitles that cannot lie beside their film, at most 64 MiB. Any thread;
// everything blocks on the disk.
//
//     7.pt-BR.srt           a subtitle
//     7.pt-BR.srt.sources   what its film is found by when that is forgotten, as a JSON array of texts
//
// The texts are sources, of a link its marks alone (without_secrets in src/media/cache/link_marks.h), and of
// a magnet link its info hash (without_trackers).
#pragma once

#include <cstddef>
#include <filesystem>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "src/media/cache/cache_files.h"
#include "src/media/cache/cache_store.h"

namespace qv::media {

// Nearly all are smaller.
inline constexpr std::size_t usual_subtitle_size = 256 * 1024;

class SubtitleCache {
public:
    explicit SubtitleCache(CacheStore& store) : store_(store) {}

    CacheGeneration generation() const { return store_.generation(); }

    // Returns the path of the new file, "STEM.srt" or with a number if that is taken. `sources` are the film
    // as the interface names it, and the folder in which it lies if that does not tell. Fails with "private"
    // when one of them is, or was forgotten after the job began.
    Result<std::filesystem::path> save(std::string_view stem, const std::vector<std::string>& sources,
                                       ByteView content, const CacheJob& job);

    // Fails where `save` would for want of a folder or of room.
    Result<> check_room();

    // Files whose film cannot be told go as well.
    void remove_where(const CacheStore::Lock& lock, const SourceFilter& filter);

private:
    Result<std::filesystem::path> make_folder();
    // Under the cache lock.
    void renew_records();

    CacheStore& store_;
    std::once_flag renewed_;
};

}  // namespace qv::media
