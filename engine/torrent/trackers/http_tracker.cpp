#include "engine/torrent/trackers/http_tracker.h"

#include <fmt/core.h>

#include <algorithm>

#include "engine/bencode/reader.h"
#include "engine/primitives/compact_address.h"

namespace qv::engine {
namespace {

constexpr std::chrono::seconds announce_timeout{30};
constexpr std::uint64_t max_response_size = 1 << 20;
constexpr std::uint32_t default_interval_seconds = 1800;

std::string_view event_parameter(AnnounceEvent event) {
    switch (event) {
        case AnnounceEvent::none: return "";
        case AnnounceEvent::completed: return "&event=completed";
        case AnnounceEvent::started: return "&event=started";
        case AnnounceEvent::stopped: return "&event=stopped";
    }
    std::unreachable();
}

Result<Endpoint> parse_peer_dictionary(bencode::Value value) {
    QV_TRY(const auto peer, value.as<bencode::Dictionary>());
    QV_TRY(const auto ip, peer.required<std::string_view>("ip"));
    QV_TRY(const auto port, peer.required<std::uint16_t>("port"));
    const auto address = IpAddress::parse(ip);
    if (!address) return fail("not an IP address", ErrorKind::invalid_input);
    return Endpoint{*address, port};
}

Result<std::vector<Endpoint>> parse_peers(bencode::Value value) {
    if (const auto compact = value.as<ByteView>()) return parse_compact_addresses(*compact, compact_v4_size);
    QV_TRY(const auto list, value.as<bencode::List>());
    std::vector<Endpoint> peers;
    for (const bencode::Value item : list) {
        if (const auto peer = parse_peer_dictionary(item)) peers.push_back(*peer);
    }
    return peers;
}

}  // namespace

Result<Url> http_announce_url(const Url& tracker, const AnnounceRequest& request) {
    const std::string_view base =
        std::string_view(tracker.text()).substr(0, tracker.text().find_first_of("?#"));
    std::string text = fmt::format(
        "{}?info_hash={}&peer_id={}{}&port={}&uploaded={}&downloaded={}&left={}&compact=1&no_peer_id=1"
        "&numwant={}&key={:08X}",
        base, percent_encode(ByteView(request.info_hash.bytes).text()),
        percent_encode(ByteView(request.peer_id.bytes).text()), event_parameter(request.event), request.port,
        request.uploaded, request.downloaded, request.left, wanted_peer_count, request.key);
    if (const auto query = tracker.query(); query && !query->empty()) text += fmt::format("&{}", *query);
    return Url::parse(text);
}

Result<AnnounceResponse> parse_http_announce_response(ByteView body) {
    // Some trackers end their answer with a line break.
    QV_TRY(const auto value, bencode::parse_prefix(body));
    QV_TRY(const auto root, value.as<bencode::Dictionary>());
    QV_TRY(const auto failure, root.optional<std::string_view>("failure reason"));
    if (failure) return fail(tracker_refusal(*failure));

    QV_TRY(const auto interval, root.optional<std::uint32_t>("interval"));
    QV_TRY(const auto min_interval, root.optional<std::uint32_t>("min interval"));
    AnnounceResponse response;
    response.min_interval = std::chrono::seconds(min_interval.value_or(0));
    response.interval =
        std::max(std::chrono::seconds(interval.value_or(default_interval_seconds)), response.min_interval);

    QV_TRY(const auto peers, root.optional("peers"));
    if (peers) {
        QV_TRY(response.peers, parse_peers(*peers));
    }
    QV_TRY(const auto peers6, root.optional<ByteView>("peers6"));
    if (peers6) {
        std::ranges::copy(parse_compact_addresses(*peers6, compact_v6_size),
                          std::back_inserter(response.peers));
    }
    std::erase_if(response.peers, [](const Endpoint& peer) { return peer.port == 0; });
    return response;
}

net::Task<Result<AnnounceResponse>> announce_over_http(net::HttpClient client, Url tracker,
                                                       AnnounceRequest request) {
    QV_CO_TRY(Url url, http_announce_url(tracker, request));
    net::HttpRequest get(std::move(url));
    get.total_timeout = announce_timeout;
    get.body_limit = max_response_size;
    QV_CO_TRY(auto response, Result<net::HttpResponse>(co_await client.send(std::move(get))));
    if (response.status / 100 != 2) {
        co_return fail(
            fmt::format("tracker answered {} {}", response.status, net::http_reason(response.status)));
    }
    QV_CO_TRY(const Bytes body, Result<Bytes>(co_await response.body.read_all()));
    co_return parse_http_announce_response(body);
}

}  // namespace qv::engine
