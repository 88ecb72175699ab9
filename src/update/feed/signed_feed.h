// The list of releases from a web server, accepted only with the maker's signature. Its entries carry the
// digests of the packages, so the signature covers those too, wherever they come from.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "base/signature.h"
#include "platform/updater/release_feed.h"
#include "src/home/services.h"

namespace qv::update {

// What a feed must fit.
struct FeedRequirements {
    std::span<const Ed25519Key> keys;  // any one of them may have signed it
    std::string_view channel;
    std::string_view package_id;
};

// The body is not read before its signature, 64 bytes in hexadecimal, has passed.
Result<std::vector<platform::UpdatePackage>> verify_release_feed(std::string_view body,
                                                                 std::string_view signature,
                                                                 const FeedRequirements& required);

// Fetches the channel's feed and its signature, and verifies them. Blocks, for at most 30 seconds each.
Result<std::vector<platform::UpdatePackage>> fetch_signed_release_feed(const home::Services& services,
                                                                       std::string_view location,
                                                                       const FeedRequirements& required);

}  // namespace qv::update
