#include "src/update/announce/announcements.h"

#include <fmt/core.h>

#include <atomic>

#include "base/digest.h"
#include "base/text.h"
#include "net/http_client.h"
#include "net/on_pool.h"
#include "net/race.h"
#include "src/home/installed_version.h"
#include "src/update/announce/feed_cache.h"
#include "src/update/announce/feed_media.h"

namespace qv::update {

struct Announcements::State {
    State(const home::Services& services, const std::filesystem::path& data_folder)
        : client_settings{.user_agent = home::user_agent(),
                          .max_redirects = 0,
                          .proxy = std::string(net::http_system_proxy),
                          .check_certificate = services.check_certificate},
          media_domain(services.media_domain),
          cache(data_folder / "announce", services.update_origin + "/announce/feed.json",
                parse_feed_signing_keys(services.announce_keys)) {}

    const net::HttpClientSettings client_settings;
    const std::string media_domain;
    FeedCache cache;
    std::atomic<std::uint64_t> last_ticket = 0;
};

namespace {

using net::Task;
using SharedState = std::shared_ptr<Announcements::State>;

struct Limits {
    std::uint64_t size;
    std::chrono::seconds timeout;
};
constexpr Limits feed_limits{max_announce_feed_size, std::chrono::seconds(10)};
constexpr Limits signature_limits{max_announce_signature_size, feed_limits.timeout};
constexpr Limits media_limits{16 << 20, std::chrono::seconds(30)};

constexpr int not_found = 404;

std::unexpected<Error> fail_transfer(const net::HttpError& error) {
    return fail(error.kind() == ErrorKind::too_large ? "too large" : error.text(), error.kind());
}

std::unexpected<Error> fail_status(int status) {
    return fail(fmt::format("HTTP {} {}", status, net::http_reason(status)));
}

// Nothing for a 404.
using Download = Result<std::optional<Bytes>>;

Task<Download> fetch_announce_bytes(net::HttpClient client, std::string address, Limits limits) {
    QV_CO_TRY(Url url, Url::parse(address));
    net::HttpRequest request(std::move(url));
    request.body_limit = limits.size;
    request.total_timeout = limits.timeout;
    auto response = co_await client.send(std::move(request));
    if (!response) co_return fail_transfer(response.error());
    if (response->status == not_found) co_return std::optional<Bytes>();
    if (response->status / 100 != 2) co_return fail_status(response->status);
    auto body = co_await response->body.read_all();
    if (!body) co_return fail_transfer(body.error());
    co_return std::optional(*std::move(body));
}

bool is_too_large(const Download& download) {
    return !download && download.error().kind() == ErrorKind::too_large;
}

// What is too large or has no signature counts as published, in a form that cannot verify.
FeedFetchOutcome outcome_of(const Download& feed, const Download& signature) {
    if (feed && !*feed) return std::nullopt;
    if (is_too_large(feed) || is_too_large(signature)) return SignedFeedFiles();
    if (!feed) return fail(feed.error());
    if (!signature) return fail(signature.error());
    if (!*signature) return SignedFeedFiles();
    return SignedFeedFiles{std::string(ByteView(**feed).text()), lossy_utf8(ByteView(**signature).text())};
}

Task<FeedFetchOutcome> download_feed(SharedState state) {
    QV_CO_TRY(const auto client, net::HttpClient::create(state->client_settings));
    const std::string& address = state->cache.feed_address();
    auto feed = fetch_announce_bytes(client, address, feed_limits);
    auto signature = fetch_announce_bytes(client, address + ".sig", signature_limits);
    const auto both = co_await net::join(std::move(feed), std::move(signature));
    co_return std::apply(outcome_of, both);
}

// Keeps the whole state alive, for a job on the pool.
std::shared_ptr<FeedCache> cache_of(const SharedState& state) { return {state, &state->cache}; }

Task<Result<AnnouncementView>> read_cached(SharedState state, std::string version) {
    if (!state) co_return AnnouncementView();
    co_return co_await net::on_pool(&FeedCache::read_cached_announcements, cache_of(state),
                                    std::move(version));
}

Task<Result<AnnouncementView>> fetch_feed(SharedState state, std::string version, std::uint64_t ticket) {
    if (!state) co_return AnnouncementView();
    FeedFetchOutcome outcome = co_await download_feed(state);
    co_return co_await net::on_pool(&FeedCache::apply_fetched_feed, cache_of(state), std::move(version),
                                    std::move(outcome), ticket);
}

Result<std::string> check_and_encode(const Bytes& picture, const std::string& digest) {
    if (!equals_ignoring_ascii_case(hex(sha256(picture)), trim(digest))) return fail("checksum");
    return base64(picture);
}

Task<Result<std::string>> fetch_media(SharedState state, std::string address, std::string digest) {
    const auto url = Url::parse(address);
    if (!state || !url || !is_allowed_media_url(*url, state->media_domain))
        co_return fail("host not allowed");
    QV_CO_TRY(const bool is_listed,
              co_await net::on_pool(&FeedCache::media_in_verified_cache, cache_of(state), *url, digest));
    if (!is_listed) co_return fail("not in the verified feed");

    QV_CO_TRY(const auto client, net::HttpClient::create(state->client_settings));
    QV_CO_TRY(auto picture, co_await fetch_announce_bytes(client, url->text(), media_limits));
    if (!picture) co_return fail_status(not_found);
    co_return co_await net::on_pool(check_and_encode, *std::move(picture), std::move(digest));
}

}  // namespace

Announcements::Announcements(const home::Services& services, const std::filesystem::path& data_folder) {
    if (!services.update_origin.empty()) state_ = std::make_shared<State>(services, data_folder);
}

Task<Result<AnnouncementView>> Announcements::read_cached_announcements(std::string version) const {
    return read_cached(state_, std::move(version));
}

Task<Result<AnnouncementView>> Announcements::fetch_announce_feed(std::string version) const {
    return fetch_feed(state_, std::move(version), state_ ? ++state_->last_ticket : 0);
}

Task<Result<std::string>> Announcements::fetch_announce_media(std::string url, std::string digest) const {
    return fetch_media(state_, std::move(url), std::move(digest));
}

}  // namespace qv::update
