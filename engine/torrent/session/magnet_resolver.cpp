#include "engine/torrent/session/magnet_resolver.h"

#include <unordered_set>

#include "engine/torrent/session/session_log.h"
#include "net/task_set.h"

namespace qv::engine {
namespace {

constexpr std::size_t max_concurrent_fetches = 128;
constexpr std::size_t own_permits = 2;

// `next` lets one fetch of a search at a time wait for a permit, which makes the searches take turns. `own`
// are the search's: a living link need not wait until dead ones give the shared `permits` back.
net::Task<Result<Bytes>> fetch_in_turn(MetadataFetch fetch, Endpoint peer, net::Mutex next,
                                       net::Semaphore own, net::Semaphore permits) {
    std::optional turn = co_await next.lock();
    const auto permit = co_await net::race_in_order(own.acquire(), permits.acquire());
    turn.reset();
    co_return co_await fetch_metadata_from_peer(std::move(fetch), peer);
}

// Returns the info dictionary's bytes. `seen` receives every address, in the order in which they are asked.
net::Task<Result<Bytes>> search(const MetadataFetch& fetch, PeerSource& peers, const PeerFilter& filter,
                                const net::Semaphore& permits, std::vector<Endpoint>& seen) {
    std::unordered_set<Endpoint> known;
    std::size_t asked = 0;
    const net::Mutex next;
    const net::Semaphore own(own_permits);
    net::TaskSet<Result<Bytes>> fetches;
    bool source_ended = false;
    for (;;) {
        while (asked < seen.size() && fetches.size() < max_concurrent_fetches) {
            fetches.add(fetch_in_turn(fetch, seen[asked++], next, own, permits));
        }
        std::optional<Result<Bytes>> fetched;
        if (source_ended) {
            fetched = co_await fetches.next();
            if (!fetched)
                co_return fail("input address stream exhausted, no way to discover torrent metainfo");
        } else {
            auto event = co_await net::race(fetches.wait_next(), peers.next());
            if (event.index() == 0) {
                fetched = std::get<0>(std::move(event));
            } else if (const std::optional<Endpoint> peer = std::get<1>(event); !peer) {
                source_ended = true;
            } else if (filter.check(peer->address) == PeerFilter::Verdict::allowed &&
                       known.insert(*peer).second) {
                seen.push_back(*peer);
            }
        }
        if (!fetched) continue;
        if (*fetched) co_return *std::move(fetched);
        platform::log_debug(session_log_target, "{}", fetched->error().message());
    }
}

}  // namespace

net::Task<Result<ResolvedMagnet>> resolve_magnet_metadata(MetadataFetch fetch, PeerSource peers,
                                                          const PeerFilter& filter, net::Semaphore permits) {
    std::vector<Endpoint> seen;
    QV_CO_TRY(Bytes info_bytes, co_await search(fetch, peers, filter, permits, seen));
    auto parsing = net::spawn_blocking(
        [bytes = std::move(info_bytes)]() mutable { return parse_info_dictionary(std::move(bytes)); });
    QV_CO_TRY(auto parsed, co_await parsing);
    QV_CO_TRY(auto info, std::move(parsed));
    peers.add_known(seen);
    co_return ResolvedMagnet{std::move(info), std::move(seen), std::move(peers)};
}

}  // namespace qv::engine
