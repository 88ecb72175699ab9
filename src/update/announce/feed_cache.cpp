#include "src/update/announce/feed_cache.h"

#include "src/update/announce/announce_log.h"
#include "src/update/announce/feed_media.h"

namespace qv::update {

FeedCache::FeedCache(std::filesystem::path folder, std::string feed_address, std::vector<Ed25519Key> keys)
    : folder_(std::move(folder)), address_(std::move(feed_address)), keys_(std::move(keys)) {}

AnnouncementView FeedCache::read_cached_announcements(const std::string& version) const {
    auto folder = AnnounceFolder::lock(folder_);
    return folder ? load_verified_feed_cache(*folder, version) : AnnouncementView();
}

AnnouncementView FeedCache::apply_fetched_feed(const std::string& version, const FeedFetchOutcome& outcome,
                                               std::uint64_t ticket) {
    const std::scoped_lock lock(ticket_mutex_);
    auto folder = AnnounceFolder::lock(folder_);
    if (!folder) return {};

    if (!outcome) {
        log_announce(
            fmt::format("not reached ({}); using what was verified before", outcome.error().message()));
        return load_verified_feed_cache(*folder, version);
    }
    if (ticket < latest_applied_ticket_) {
        log_announce("a newer read answered first; this one changes nothing");
        return load_verified_feed_cache(*folder, version);
    }
    latest_applied_ticket_ = ticket;

    if (const auto& files = *outcome) return apply_published_feed(*folder, *files, version);
    log_announce("no feed published");
    folder->remove_cached_feed();
    return {};
}

bool FeedCache::media_in_verified_cache(const Url& url, const std::string& digest) const {
    const auto folder = AnnounceFolder::lock(folder_);
    if (!folder) return false;
    const auto files = folder->read_cached_feed(address_);
    if (!files) return false;
    const auto feed = verify_cached(*folder, *files);
    const auto base = Url::parse(address_);
    return feed && base && media_listed_in_feed(feed->root, *base, url, digest);
}

AnnouncementView FeedCache::apply_published_feed(AnnounceFolder& folder, const SignedFeedFiles& files,
                                                 const std::string& version) const {
    const auto feed = verify_signed_feed(files.feed, files.signature, keys_);
    if (!feed) {
        log_announce(fmt::format("refused ({}); nothing is drawn", feed.error().text()));
        folder.remove_cached_feed();
        return {.refused = true};
    }
    if (const std::uint64_t accepted = folder.accepted_serial(address_); feed->serial < accepted) {
        log_announce(fmt::format("refused serial {}: {} was verified before", feed->serial, accepted));
        return load_verified_feed_cache(folder, version);
    }
    if (!folder.store_feed(address_, feed->serial, files)) {
        log_announce(fmt::format("serial {} could not be kept; nothing is drawn", feed->serial));
        return {};
    }
    return view_of(*feed, folder, version);
}

AnnouncementView FeedCache::load_verified_feed_cache(AnnounceFolder& folder,
                                                     const std::string& version) const {
    const auto files = folder.read_cached_feed(address_);
    if (!files) return {};
    if (const auto feed = verify_cached(folder, *files)) return view_of(*feed, folder, version);
    folder.remove_cached_feed();
    return {};
}

std::optional<VerifiedFeed> FeedCache::verify_cached(const AnnounceFolder& folder,
                                                     const SignedFeedFiles& files) const {
    auto feed = verify_signed_feed(files.feed, files.signature, keys_);
    if (!feed || feed->serial < folder.accepted_serial(address_)) return std::nullopt;
    return *std::move(feed);
}

AnnouncementView FeedCache::view_of(const VerifiedFeed& feed, AnnounceFolder& folder,
                                    const std::string& version) const {
    const auto now = std::chrono::floor<std::chrono::seconds>(std::chrono::system_clock::now());
    return parse_announcement_entries(feed, address_, {version, now, folder.announce_draw()});
}

}  // namespace qv::update
