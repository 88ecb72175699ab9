#include "engine/torrent/session/add_input.h"

#include <fmt/core.h>

#include <set>
#include <utility>

#include "base/text.h"
#include "engine/torrent/formats/magnet.h"
#include "engine/torrent/session/magnet_resolver.h"
#include "engine/torrent/session/session_log.h"
#include "net/race.h"

namespace qv::engine {
namespace {

constexpr std::string_view magnet_scheme = "magnet:";
constexpr std::uint64_t max_torrent_file_size = 64 << 20;

// A stranger wrote the list. Each tracker costs a task, a name lookup and a connection, and a place in
// "session.json", which is rewritten at every change.
constexpr std::size_t max_trackers_per_torrent = 256;
constexpr std::size_t max_tracker_url_size = 4096;

std::vector<std::string> unique_tracker_urls(const std::vector<std::string>& texts) {
    std::vector<std::string> urls;
    std::set<std::string> known;
    bool warned = false;  // once: there may be millions
    for (const std::string& text : texts) {
        if (urls.size() == max_trackers_per_torrent) break;
        if (text.size() > max_tracker_url_size) continue;
        if (!is_valid_utf8(text)) {
            if (!std::exchange(warned, true))
                platform::log_warn(session_log_target, "cannot parse tracker url as utf-8, ignoring");
        } else if (const auto url = Url::parse(text); url && known.insert(url->text()).second) {
            urls.push_back(url->text());
        }
    }
    return urls;
}

// A torrent's URL may hold a login, and a passkey in its query.
std::string without_secrets(const Url& url) { return url.origin().value_or("") + std::string(url.path()); }

// The file, or the magnet link to which an indexer's address may lead.
net::Task<Result<TorrentAddInput>> download_torrent_file(net::HttpClient client, std::string link) {
    constexpr const char* download_failed = "error downloading torrent metadata";
    QV_CO_TRY(const Url url, with_context(Url::parse(link), download_failed));
    net::HttpRequest request(url);
    request.body_limit = max_torrent_file_size;
    auto response = co_await client.send(std::move(request));
    if (!response) co_return fail(response.error().with_context(download_failed));
    const auto location = response->headers.text("location");
    if (response->status / 100 == 3 && location && location->starts_with(magnet_scheme)) {
        co_return std::string(*location);
    }
    if (response->status / 100 != 2) {
        co_return fail(fmt::format("GET {} returned {} {}", without_secrets(url), response->status,
                                   net::http_reason(response->status)));
    }
    auto body = co_await response->body.read_all();
    if (!body)
        co_return fail(body.error().with_context("error reading response body from " + without_secrets(url)));
    co_return *std::move(body);
}

Result<DecodedAddInput> decode_torrent_file(Bytes bytes, const std::vector<std::string>& extra_trackers) {
    QV_TRY(Metainfo metainfo, decode_torrent_bytes(bytes));
    // BEP 27: no other tracker may learn of a private torrent.
    if (!metainfo.info->is_private || metainfo.trackers.empty())
        metainfo.trackers.insert(metainfo.trackers.end(), extra_trackers.begin(), extra_trackers.end());
    return DecodedAddInput{.info = std::move(metainfo.info),
                           .torrent_bytes = std::move(bytes),
                           .trackers = unique_tracker_urls(metainfo.trackers)};
}

net::Task<Result<DecodedAddInput>> resolve_magnet_link(const SessionCore& core, std::string link,
                                                       const TorrentAddOptions& options) {
    QV_CO_TRY(Magnet magnet, with_context(Magnet::parse(link), "provided path is not a valid magnet URL"));
    if (!magnet.info_hash)
        co_return fail("magnet link didn't contain a BTv1 infohash", ErrorKind::unsupported);

    const PeerQuery query{.info_hash = *magnet.info_hash,
                          .trackers = unique_tracker_urls(magnet.trackers),
                          .initial_peers = options.initial_peers,
                          .announce_interval = options.announce_interval,
                          .announce = !options.start_paused && !options.list_only};
    auto peers = core.peer_finder.make_peer_source(query);
    if (!peers) co_return fail("no known way to resolve peers (no DHT, no trackers, no initial_peers)");

    const MetadataFetch fetch{
        .info_hash = query.info_hash,
        .our_peer_id = core.services->peer_id,
        .client_name = core.services->client_name,
        .options = options.peer_connection_options.applied_to(core.torrent_defaults.peer_connection),
        .connector = core.services->connector};
    // Peers refuse a second connection, so of two adds of the same link only one may get an answer.
    auto found =
        co_await net::race(resolve_magnet_metadata(fetch, *std::move(peers), core.services->peer_filter,
                                                   core.services->search_permits),
                           core.table->wait_for(query.info_hash));
    if (const auto* known = std::get_if<1>(&found)) {
        const TorrentShared& torrent = (*known)->shared();
        co_return DecodedAddInput{
            .info = torrent.info,
            .torrent_bytes = torrent.torrent_bytes,
            .trackers = torrent.info->is_private ? (*known)->trackers() : query.trackers,
            .display_name = std::move(magnet.name),
            .select_only = std::move(magnet.select_only)};
    }
    QV_CO_TRY(ResolvedMagnet resolved, std::get<0>(std::move(found)));

    DecodedAddInput decoded{.info = resolved.info,
                            .torrent_bytes = encode_metainfo(resolved.info->bytes, query.trackers),
                            .trackers = query.trackers,
                            .display_name = std::move(magnet.name),
                            .select_only = std::move(magnet.select_only),
                            .seen_peers = std::move(resolved.seen_peers)};
    // Only now is it known that the torrent must not be announced to the DHT and the local network.
    if (!resolved.info->is_private) decoded.peers = std::move(resolved.peers);
    co_return decoded;
}

}  // namespace

net::Task<Result<DecodedAddInput>> decode_add_input(const SessionCore& core, TorrentAddInput input,
                                                    const TorrentAddOptions& options) {
    if (const auto* link = std::get_if<std::string>(&input)) {
        const bool is_address = link->starts_with("http://") || link->starts_with("https://");
        if ((link->size() == 2 * Id160::byte_count && !is_address) || link->starts_with(magnet_scheme)) {
            co_return co_await resolve_magnet_link(core, *link, options);
        }
        if (!is_address) {
            co_return fail(
                fmt::format("unsupported URL {}. Supporting magnet:, http:, and https", qv::quoted(*link)),
                ErrorKind::unsupported);
        }
        QV_CO_TRY(input, co_await download_torrent_file(core.http_client, *link));
        if (const auto* magnet = std::get_if<std::string>(&input)) {
            co_return co_await resolve_magnet_link(core, *magnet, options);
        }
    }
    auto decoding = net::spawn_blocking(
        [bytes = std::get<Bytes>(std::move(input)), extra = options.extra_trackers]() mutable {
            return decode_torrent_file(std::move(bytes), extra);
        });
    QV_CO_TRY(auto decoded, co_await decoding);
    co_return decoded;
}

}  // namespace qv::engine
