#include "src/update/feed/signed_feed.h"

#include <fmt/core.h>

#include <chrono>
#include <string>

#include "base/digest.h"
#include "base/text.h"
#include "src/update/feed/feed_location.h"
#include "src/update/feed/web_requests.h"

namespace qv::update {

namespace {

constexpr std::chrono::seconds feed_timeout{30};

Result<std::string> fetch_feed_file(const home::Services& services, const std::string& url) {
    return with_context(
        fetch_small_file(update_client_settings(services), url, platform::max_feed_bytes, feed_timeout),
        without_login(url));
}

}  // namespace

Result<std::vector<platform::UpdatePackage>> verify_release_feed(std::string_view body,
                                                                 std::string_view signature,
                                                                 const FeedRequirements& required) {
    if (!is_valid_utf8(signature)) return fail("the signature is not text");
    const auto bytes = parse_hex<64>(trim(signature));
    if (!bytes) return fail("the signature is not 64 bytes of hex");
    if (required.keys.empty()) return fail("no key to check the signature with");
    const std::string message = platform::signed_feed_message(required.channel, body);
    if (!find_ed25519_signer(required.keys, message, *bytes)) {
        return fail(fmt::format("the feed of {} is not signed by a key this copy trusts", required.channel));
    }
    return platform::verify_release_entries(body, required.package_id);
}

Result<std::vector<platform::UpdatePackage>> fetch_signed_release_feed(const home::Services& services,
                                                                       std::string_view location,
                                                                       const FeedRequirements& required) {
    const std::string url = feed_file_url(location, platform::release_feed_name(required.channel));
    QV_TRY(const auto body, fetch_feed_file(services, url));
    QV_TRY(const auto signature, fetch_feed_file(services, url + ".sig"));
    return verify_release_feed(body, signature, required);
}

}  // namespace qv::update
