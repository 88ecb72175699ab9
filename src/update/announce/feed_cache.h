// The last announcement feed that verified, and what a fetch does to it:
//
//     the fetch found                     the cache        the answer
//     a good feed, not older              is replaced      the new feed
//     an older feed, or no server         stays            the cached feed
//     no feed                             is emptied       the empty view
//     a feed that does not verify         is emptied       the empty view with `refused`
//
// The accepted serial only grows, so that nobody can replay an old feed. The cached files are verified again
// at every use. Any thread; blocks on the disk and on other processes that use the folder.
#pragma once

#include <cstdint>
#include <filesystem>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/url.h"
#include "src/update/announce/announce_folder.h"
#include "src/update/announce/selection.h"

namespace qv::update {

// Nothing: no feed is published. A failure: the server was not reached.
using FeedFetchOutcome = Result<std::optional<SignedFeedFiles>>;

class FeedCache {
public:
    // Does not touch the disk.
    FeedCache(std::filesystem::path folder, std::string feed_address, std::vector<Ed25519Key> keys);

    const std::string& feed_address() const { return address_; }

    // `version` is the player's, for the entries' audience.
    AnnouncementView read_cached_announcements(const std::string& version) const;

    // `ticket` numbers the fetches in the order of their start. One that a later fetch has overtaken changes
    // nothing.
    AnnouncementView apply_fetched_feed(const std::string& version, const FeedFetchOutcome& outcome,
                                        std::uint64_t ticket);

    // See media_listed_in_feed. Never changes the cache.
    bool media_in_verified_cache(const Url& url, const std::string& digest) const;

private:
    AnnouncementView apply_published_feed(AnnounceFolder& folder, const SignedFeedFiles& files,
                                          const std::string& version) const;
    AnnouncementView load_verified_feed_cache(AnnounceFolder& folder, const std::string& version) const;
    std::optional<VerifiedFeed> verify_cached(const AnnounceFolder& folder,
                                              const SignedFeedFiles& files) const;
    AnnouncementView view_of(const VerifiedFeed& feed, AnnounceFolder& folder,
                             const std::string& version) const;

    const std::filesystem::path folder_;
    const std::string address_;
    const std::vector<Ed25519Key> keys_;

    std::mutex ticket_mutex_;  // taken before the folder's lock, and held until the outcome is applied
    std::uint64_t latest_applied_ticket_ = 0;
};

}  // namespace qv::update
