// Which pictures the interface may download for announcements. Pure functions.
#pragma once

#include <string_view>

#include "base/json.h"
#include "base/url.h"

namespace qv::update {

// HTTPS on its default port, without credentials, on the domain or below it. "" is no domain.
bool is_allowed_media_url(const Url& url, std::string_view domain);

// Whether one of these stands anywhere in the feed, also in an entry that is not shown:
//     {"type": "image", "src": ADDRESS, "sha256": DIGEST}
//     {"type": "video", "poster": ADDRESS, "posterSha256": DIGEST}
// The address may be relative to the feed's; the digest is compared byte for byte.
bool media_listed_in_feed(const Json& feed, const Url& feed_address, const Url& url, std::string_view digest);

}  // namespace qv::update
