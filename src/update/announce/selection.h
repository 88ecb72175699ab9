// Which entries of a verified feed this player shows, and in which order. An entry names its audience:
//
//     {"id": "spring", "priority": 1, "for": {"player": ["v2"], "minVersion": "2.1.0", "rollout": 25}, …}
//
// A rule that cannot be understood hides its entry. Pure functions.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "src/update/announce/signed_feed.h"

namespace qv::update {

struct AudienceContext {
    std::string version;  // the player's; what is no version counts as 0.0.0
    std::chrono::sys_seconds now;
    double draw = 0;  // this installation's place in every rollout: 0 <= draw < 100
};

// What the interface is answered. As it is made, it is the empty view: nothing to show.
struct AnnouncementView {
    std::uint64_t serial = 0;
    std::string base;      // the feed's address, against which the entries' links are resolved
    JsonArray entries;     // whole, as the feed holds them
    bool refused = false;  // a feed that was just fetched did not verify

    Json into_json() &&;
};

// Those of the first 16 entries that match, the highest "priority" first.
AnnouncementView parse_announcement_entries(const VerifiedFeed& feed, std::string feed_address,
                                            const AudienceContext& context);

bool announcement_item_matches(const Json& item, const AudienceContext& context);

// RFC 3339 in whole seconds, with any two digits as the zone's hours and minutes.
std::optional<std::chrono::sys_seconds> parse_announce_time(std::string_view text);

}  // namespace qv::update
