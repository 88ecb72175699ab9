#include "src/update/announce/signed_feed.h"

#include <algorithm>

#include "base/digest.h"
#include "base/text.h"

namespace qv::update {

namespace {

constexpr std::uint64_t known_format = 1;

// 0 when the member is missing or no unsigned integer.
std::uint64_t unsigned_member(const Json& object, std::string_view key) {
    const Json* member = object.find(key);
    return member == nullptr ? 0 : member->as_u64().value_or(0);
}

}  // namespace

std::vector<Ed25519Key> parse_feed_signing_keys(std::span<const std::string> texts) {
    std::vector<Ed25519Key> keys;
    for (const std::string& text : texts) {
        const auto key = parse_base64(trim(text));
        if (key && key->size() == sizeof(Ed25519Key)) std::ranges::copy(*key, keys.emplace_back().begin());
    }
    return keys;
}

Result<VerifiedFeed> verify_signed_feed(std::string_view feed, std::string_view signature,
                                        std::span<const Ed25519Key> keys) {
    if (feed.size() > max_announce_feed_size) return fail("too large");
    const auto decoded = parse_base64(trim(signature));
    if (!decoded || !find_ed25519_signer(keys, feed, *decoded)) return fail("signature");
    return read_announce_feed(feed);
}

Result<VerifiedFeed> read_announce_feed(std::string_view feed) {
    auto root = parse_json(feed);
    if (!root) return fail("not json");
    if (unsigned_member(*root, "format") != known_format) return fail("format");
    const std::uint64_t serial = unsigned_member(*root, "serial");
    if (serial == 0) return fail("serial");
    const Json* entries = root->find("entries");
    if (entries == nullptr || !entries->is_array()) return fail("entries");
    return VerifiedFeed{*std::move(root), serial};
}

}  // namespace qv::update
