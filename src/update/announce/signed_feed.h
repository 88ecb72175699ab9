// The announcement feed and its detached signature: Ed25519 over the feed's exact bytes, in base64.
//
//     {"format": 1, "serial": 7, "entries": […]}
//
// Pure functions. A failure's text is the reason of the refusal: "too large", "signature", "not json",
// "format", "serial" or "entries".
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/result.h"
#include "base/signature.h"

namespace qv::update {

inline constexpr std::uint64_t max_announce_feed_size = 256 << 10;
inline constexpr std::uint64_t max_announce_signature_size = 1 << 10;

struct VerifiedFeed {
    Json root;
    std::uint64_t serial = 0;  // the maker raises it with every change

    const JsonArray& entries() const { return root.find("entries")->array(); }
};

// Texts that are not 32 bytes in base64 are skipped.
std::vector<Ed25519Key> parse_feed_signing_keys(std::span<const std::string> texts);

// Nothing is parsed before one of the keys has verified the signature.
Result<VerifiedFeed> verify_signed_feed(std::string_view feed, std::string_view signature,
                                        std::span<const Ed25519Key> keys);

// The second half of verify_signed_feed: for bytes whose signature was good.
Result<VerifiedFeed> read_announce_feed(std::string_view feed);

}  // namespace qv::update
