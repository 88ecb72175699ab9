#include "src/update/announce/feed_media.h"

#include <algorithm>
#include <string>

namespace qv::update {

namespace {

bool has_text(const Json& object, std::string_view key, std::string_view text) {
    const Json* member = object.find(key);
    return member != nullptr && member->is_text() && member->text() == text;
}

bool media_descriptor_matches(const Json& object, const Url& base, const Url& url, std::string_view digest) {
    const bool is_image = has_text(object, "type", "image");
    if (!is_image && !has_text(object, "type", "video")) return false;
    if (!has_text(object, is_image ? "sha256" : "posterSha256", digest)) return false;
    const Json* address = object.find(is_image ? "src" : "poster");
    if (address == nullptr || !address->is_text()) return false;
    const auto resolved = base.join(address->text());
    return resolved && *resolved == url;
}

}  // namespace

bool is_allowed_media_url(const Url& url, std::string_view domain) {
    return !domain.empty() && url.scheme() == "https" && url.user().empty() && url.password().empty() &&
           !url.port() && (url.host() == domain || url.host().ends_with('.' + std::string(domain)));
}

// The recursion ends at json_depth_limit.
bool media_listed_in_feed(const Json& feed, const Url& feed_address, const Url& url,
                          std::string_view digest) {
    const auto lists = [&](const Json& part) {
        return media_listed_in_feed(part, feed_address, url, digest);
    };
    if (feed.is_array()) return std::ranges::any_of(feed.array(), lists);
    return feed.is_object() && (media_descriptor_matches(feed, feed_address, url, digest) ||
                                std::ranges::any_of(feed.object(), lists, &JsonMember::value));
}

}  // namespace qv::update
