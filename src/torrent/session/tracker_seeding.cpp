#include "src/torrent/session/tracker_seeding.h"

#include <set>

#include "base/numbers.h"
#include "engine/primitives/compact_address.h"
#include "net/http_client.h"
#include "net/runtime.h"
#include "platform/log.h"
#include "platform/random.h"

namespace qv::torrent {
namespace {

using namespace std::chrono_literals;
using platform::log_line;
using Peers = std::vector<Endpoint>;

constexpr std::size_t max_trackers = 4;
constexpr auto announce_timeout = 6s;  // for the head, and again for the body
constexpr std::uint64_t max_answer_size = 1 << 20;

std::string announce_query(const SeedingRequest& request) {
    return fmt::format(
        "info_hash={}&peer_id=-tV0000-{}&event=started&port={}&uploaded=0&downloaded=0&left=1&compact=1"
        "&no_peer_id=1&numwant=200",
        percent_encode(ByteView(request.info_hash.bytes).text()), platform::random_hex(6),
        request.listen_port);
}

// Searches for the key instead of decoding the answer, of which nothing else needs to be well-formed.
Peers find_compact_peers(std::string_view body) {
    constexpr std::string_view key = "5:peers";
    const std::size_t found = body.find(key);
    if (found == std::string_view::npos) return {};
    body.remove_prefix(found + key.size());
    const std::size_t colon = body.find(':');
    if (colon == std::string_view::npos) return {};
    const auto size = parse_number<std::size_t>(body.substr(0, colon));
    body.remove_prefix(colon + 1);
    if (!size || *size % compact_v4_size != 0 || *size > body.size()) return {};
    Peers peers = parse_compact_addresses(body.substr(0, *size), compact_v4_size);
    std::erase_if(peers, [](const Endpoint& peer) { return peer.port == 0; });
    return peers;
}

net::Task<Result<net::HttpResponse>> send_announce(net::HttpClient client, std::string address) {
    QV_CO_TRY(Url url, Url::parse(address));
    net::HttpRequest request(std::move(url));
    request.body_limit = max_answer_size;
    co_return co_await client.send(std::move(request));
}

net::Task<Peers> announce_tracker(net::HttpClient client, std::string tracker, std::string query) {
    // Its login, path and query are secrets, so log lines name no more than the host.
    const auto url = Url::parse(tracker);
    const std::string host = url ? url->origin().value_or("") : "a tracker";
    const std::size_t mark = tracker.find('?');
    const std::string base = tracker.substr(0, mark);
    if (mark != std::string::npos) query.append("&").append(tracker, mark + 1);

    auto response = co_await net::with_timeout(announce_timeout, send_announce(client, base + "?" + query));
    if (!response && response.error().kind() == ErrorKind::timed_out) {
        log_line("[torrent] {} timed out", host);
    } else if (!response) {
        log_line("[torrent] {} failed: {}", host, response.error().message());
    } else if (response->status / 100 != 2) {
        log_line("[torrent] {} answered {} {}", host, response->status, net::http_reason(response->status));
    } else {
        const auto body = co_await net::with_timeout(announce_timeout, response->body.read_all());
        if (body && *body) co_return find_compact_peers(ByteView(**body).text());
    }
    co_return Peers();
}

Result<net::HttpClient> make_client(const SeedingRequest& request) {
    return net::HttpClient::create({.user_agent = "tavex",
                                    .allow_https_to_http_redirect = true,
                                    .proxy = request.proxy,
                                    .device = request.device});
}

}  // namespace

net::Task<Peers> seed_peers_from_trackers(SeedingRequest request) {
    std::erase_if(request.trackers, [](const std::string& tracker) {
        return !tracker.starts_with("http://") && !tracker.starts_with("https://");
    });
    if (request.trackers.empty()) co_return Peers();
    if (request.trackers.size() > max_trackers) request.trackers.resize(max_trackers);
    const auto client = make_client(request);
    if (!client) {
        log_line("[torrent] no tracker is asked: {}", client.error().message());
        co_return Peers();
    }

    const std::string query = announce_query(request);
    std::vector<net::JoinHandle<Peers>> announces;
    std::vector<net::AbortOnDrop> guards;
    for (const std::string& tracker : request.trackers) {
        guards.emplace_back(announces.emplace_back(net::spawn(announce_tracker(*client, tracker, query))));
    }
    Peers merged;
    std::set<Endpoint> known;
    for (auto& announce : announces) {
        const auto answered = co_await announce;
        for (const Endpoint& peer : answered.value_or(Peers())) {
            if (known.insert(peer).second) merged.push_back(peer);
        }
    }
    log_line("[torrent] seeding the resolve with {} peer(s) from {} tracker(s)", merged.size(),
             announces.size());
    co_return merged;
}

}  // namespace qv::torrent
