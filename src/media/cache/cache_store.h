// What the caches of storyboards, posters, fingerprints and subtitles share, so that a forget always beats a
// late write.
//
// Their work takes seconds or minutes, and the viewer may forget its source meanwhile. So a job reads the
// generation when it begins, and every forget starts a new one. A file is written under a temporary name and
// renamed under the cache lock, unless its source has been forgotten since or is private. Forgets delete
// under the same lock: they either refuse a file or find it. The viewer may also move the film meanwhile and
// hide it there, so a job notes as well which film it has opened.
//
// Any thread. All but `generation` may block on the disk. The privacy list is the only lock taken under this
// one.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "src/media/cache/moved_films.h"

namespace qv::media {

// A new kind also goes into `all_cache_kinds`, and its cache needs a `remove_where` that MediaServices calls:
// else it keeps what was made of films that are private now.
enum class CacheKind : std::uint8_t { thumbs, posters, intro, subtitles };
inline constexpr std::array all_cache_kinds{CacheKind::thumbs, CacheKind::posters, CacheKind::intro,
                                            CacheKind::subtitles};

using CacheGeneration = std::uint64_t;

// What a job carries from its beginning to the file that it makes.
struct CacheJob {
    CacheGeneration began = 0;
    FilmIdentity film;
};

struct CacheWrite {
    std::filesystem::path target;
    CacheJob job;
    // What the file tells of; none of them may be private or forgotten. The first names the temporary file.
    std::vector<std::string_view> sources;
    // Whatever else the file can be forgotten by (CacheStore::Lock::note_forgotten_tag).
    std::vector<std::string> tags;
    // Optional, and asked under the lock: whether the file that is there already wins.
    std::function<bool()> keep_existing;
};

class CacheStore {
public:
    // Touches no disk.
    explicit CacheStore(std::filesystem::path cache_folder) : root_(std::move(cache_folder)) {}

    const std::filesystem::path& root() const { return root_; }
    // It need not exist.
    std::filesystem::path folder(CacheKind kind) const;
    // Nothing when it cannot be made. The first call also clears away, on a thread of its own, the temporary
    // files of other and earlier processes.
    std::optional<std::filesystem::path> make_folder(CacheKind kind);

    CacheGeneration generation() const { return generation_; }

    // Whether the file was installed. Fails when the temporary file cannot be written. Leaves none behind.
    Result<bool> install(const CacheWrite& write, ByteView content);
    // For a file that `install` cannot write: does so under the lock. False when it fails or is refused.
    bool unless_refused(const CacheWrite& write, const std::function<bool()>& act);

    // The cache lock, held while forgetting. Each note starts a new generation.
    class Lock {
    public:
        explicit Lock(CacheStore& store) : store_(store), lock_(store.mutex_) {}
        // A source, or a folder with everything under it.
        void note_forgotten_source(std::string_view source);
        void note_forgotten_tag(std::string tag);
        void note_cleared();

    private:
        CacheStore& store_;
        std::scoped_lock<std::mutex> lock_;
    };

private:
    struct ForgetTable {
        std::map<std::string, CacheGeneration> sources;
        std::map<std::string, CacheGeneration> tags;
        CacheGeneration cleared = 0;

        // Asks the disk.
        bool refuses(const CacheWrite& write) const;
    };

    const std::filesystem::path root_;
    std::once_flag swept_;
    std::mutex mutex_;
    ForgetTable forgotten_;                       // guarded by mutex_
    std::atomic<CacheGeneration> generation_{0};  // written under mutex_
};

}  // namespace qv::media
