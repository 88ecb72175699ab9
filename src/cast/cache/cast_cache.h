// The folder of all that is made for receivers. Several players may share it.
//
//     .instance        locked by every player that uses the folder
//     NAME.mp4 …       prepared copies; NAME.N.part while they are written
//     .private/        copies of private media; deleted by a player that ends or starts alone
//     .subs/           captions for renderers; likewise
//     .hls/            a folder for each HLS package: 16 digits, "ap-…" (AirPlay), "conv-…" (conversion);
//                      the name ends in ".private" for private media, and it goes with their copies
//
// Whatever is being written or served is claimed, and no sweep, trim or clearing touches a claimed path. Each
// copy and package is labelled with the files that it was made of, so that it goes when the viewer hides one.
//
// Any thread may use it. Everything blocks on the disk unless it says otherwise.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <filesystem>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "platform/clock.h"
#include "platform/file_lock.h"
#include "platform/locked.h"
#include "src/media/cache/cache_files.h"
#include "src/media/cache/moved_films.h"

namespace qv::cast {

inline constexpr std::string_view airplay_prefix = "ap-";
inline constexpr std::string_view conversion_prefix = "conv-";

class CastCache : public std::enable_shared_from_this<CastCache> {
public:
    // A path is in use for as long as one of these lives. Dropping it does not block.
    class Claim {
    public:
        Claim(std::shared_ptr<CastCache> cache, const std::filesystem::path& path);
        ~Claim();
        Claim(const Claim&) = delete;
        Claim& operator=(const Claim&) = delete;

        const std::filesystem::path& path() const { return path_; }
        // Deletes what is there, unless somebody else has claimed it too.
        void discard() const;

    private:
        std::shared_ptr<CastCache> cache_;
        std::filesystem::path path_;
        std::list<std::filesystem::path>::iterator entry_;
    };
    using SharedClaim = std::shared_ptr<const Claim>;
    // What a copy or package is made of.
    struct Sources {
        // As the interface named them, and the files of subtitles with "/" behind.
        std::vector<std::string> names;
        media::FilmIdentity film;
    };

    // Touches nothing yet.
    explicit CastCache(std::filesystem::path folder) : folder_(std::move(folder)) {}

    // Takes the folder over, once: a player that is alone deletes what earlier ones left behind. Whatever
    // writes to the cache calls this itself, and so waits for it.
    void open();

    // These two do not block.
    std::filesystem::path copies_folder(bool is_private) const {
        return is_private ? folder_ / ".private" : folder_;
    }
    std::filesystem::path packages_folder() const { return folder_ / ".hls"; }

    SharedClaim claim(const std::filesystem::path& path);
    // At exit: waits until those who were canceled have cleaned up.
    void wait_until_unclaimed(platform::Deadline deadline);
    // At exit: deletes what was made of private media, and of what the filter picks, if any: it may have been
    // in use when it was hidden. Left to another player that still uses the folder.
    void remove_private_media_if_alone(const media::SourceFilter& hidden = nullptr);

    // --- Prepared copies

    Result<std::filesystem::path> make_copies_folder(bool is_private);
    // Whether a complete copy is there. It is then no longer due for deletion.
    bool keep_existing_copy(const std::filesystem::path& copy);
    // A new, empty "STEM.N.part" beside the copy, which no other preparation of any player writes.
    Result<SharedClaim> reserve_part_file(const std::filesystem::path& copy);
    // Moves the finished file into place and trims the cache to the budget.
    Result<> publish_copy(const Claim& part, const std::filesystem::path& copy, std::uint64_t byte_budget,
                          const Sources& sources = {});

    // --- HLS packages

    // Deletes the unused packages whose names begin with the prefix, and makes an empty one with a random
    // name.
    Result<SharedClaim> make_package(std::string_view prefix, const Sources& sources = {},
                                     bool is_private = false);
    // Whether the folder lies directly in ".hls", links resolved.
    bool is_package(const std::filesystem::path& folder) const;

    // --- For the viewer

    std::uint64_t size() const;
    // Deletes the copies and packages that were made of a source which the filter picks; with `more`, also
    // those that it picks, and those that were made of who knows what. What is in use goes later. While
    // another player uses the folder, that is left to the last one's exit.
    void forget(const media::SourceFilter& filter, const media::FileFilter& more = nullptr);
    // Deletes all that is not in use, and returns the bytes freed.
    std::uint64_t clear();
    // Deletes one prepared copy or AirPlay package. Fails with "not a prepared file" for any other path.
    Result<> forget_prepared(const std::filesystem::path& path);
    // Tries the deletions that failed once more, and logs how many are left. Does not block when there are
    // none.
    void report_undeleted_prepared_copies();

private:
    void take_over();
    void remove_leftovers();
    void remove_private_media();
    // The first is called with cache_lock_ held.
    void note_sources(const std::filesystem::path& path, const std::vector<std::string>& names);
    std::optional<std::vector<std::string>> sources_of(const std::filesystem::path& path);
    bool has_other_players() const { return instance_lock_ && instance_lock_->is_shared_with_others(); }
    void sweep_packages(std::string_view prefix);
    std::size_t count_claims_within(const std::filesystem::path& path);
    bool is_in_use(const std::filesystem::path& path) { return count_claims_within(path) > 0; }
    void delete_prepared_copy(const std::filesystem::path& path);

    const std::filesystem::path folder_;
    std::once_flag opened_;
    std::optional<platform::FileLock> instance_lock_;  // set by open()
    std::atomic<bool> is_open_ = false;                // likewise, and after it

    // Makes sweeps, trims and clearings take turns with the making of what they must spare.
    std::mutex cache_lock_;
    std::set<std::string> own_packages_;   // by name; guarded by cache_lock_
    std::uint64_t part_name_counter_ = 0;  // likewise
    // Of what this player has made, by path; likewise. Some disks keep no labels.
    std::map<std::filesystem::path, std::vector<std::string>> own_sources_;

    std::mutex claims_lock_;
    std::list<std::filesystem::path> claimed_;  // links resolved
    std::condition_variable claim_dropped_;

    platform::Locked<std::set<std::filesystem::path>> pending_deletions_;
};

}  // namespace qv::cast
