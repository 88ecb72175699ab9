#include "engine/torrent/torrent_state/live/pex_sender.h"

#include "net/race.h"

namespace qv::engine {
namespace {

constexpr std::chrono::seconds first_message_delay{10};
constexpr std::chrono::seconds message_period{60};
constexpr std::size_t max_addresses_per_list = 50;

bool is_private_or_loopback(const IpAddress& address) {
    return address.is_loopback() || address.is_private();
}

std::vector<Endpoint> some_missing_from(const std::set<Endpoint>& others,
                                        const std::set<Endpoint>& addresses) {
    std::vector<Endpoint> missing;
    for (const Endpoint& address : addresses) {
        if (missing.size() == max_addresses_per_list) break;
        if (!others.contains(address)) missing.push_back(address);
    }
    return missing;
}

void record_sent(std::set<Endpoint>& peer_view, const message::Pex& sent, bool peer_is_public) {
    for (const Endpoint& dropped : sent.dropped) peer_view.erase(dropped);
    for (const Endpoint& added : sent.added) {
        const bool local =
            is_private_or_loopback(added.address) || (added.address.is_v6() && added.address.is_link_local());
        if (!(peer_is_public && local)) peer_view.insert(added);
    }
}

net::Task<> send_changes(Endpoint peer, net::Sender<WriterRequest> tx,
                         std::function<std::set<Endpoint>()> live_peer_addrs) {
    std::set<Endpoint> peer_view;
    co_await net::sleep_for(first_message_delay);
    net::Interval ticks(message_period);
    for (;;) {
        co_await ticks.tick();
        const std::set<Endpoint> live = live_peer_addrs();
        message::Pex changes{some_missing_from(peer_view, live), some_missing_from(live, peer_view)};
        if (changes.added.empty() && changes.dropped.empty()) continue;
        record_sent(peer_view, changes, !is_private_or_loopback(peer.address));
        tx.push(Message(std::move(changes)));
    }
}

}  // namespace

net::Task<Result<>> run_pex_sender(Endpoint peer, net::Sender<WriterRequest> tx,
                                   std::function<std::set<Endpoint>()> live_peer_addrs) {
    co_await net::race(tx.closed(), send_changes(peer, tx, std::move(live_peer_addrs)));
    co_return Result<>();
}

}  // namespace qv::engine
