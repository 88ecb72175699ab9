#include "src/cast/discovery/mdns_browse.h"

#include <algorithm>
#include <set>

#include "net/race.h"
#include "platform/log.h"
#include "src/cast/discovery/local_networks.h"
#include "src/cast/discovery/mdns_cache.h"
#include "src/home/logs/private_terms.h"

namespace qv::cast {

using namespace std::chrono_literals;

namespace {

constexpr Endpoint mdns_group{{224, 0, 0, 251}, 5353};
constexpr std::size_t max_message_size = 9000;
constexpr std::size_t max_questions = 16;
constexpr net::Clock::duration first_browse_interval = 1s;
constexpr net::Clock::duration max_browse_interval = 60s;
constexpr net::Clock::duration min_query_gap = 250ms;

net::Task<> send_query(net::UdpSocket& socket, std::vector<DnsQuestion> questions) {
    questions.resize(std::min(questions.size(), max_questions));
    const Bytes query = encode_dns_query(questions);
    std::set<unsigned> interfaces;
    for (const LocalNetwork& network : local_networks()) interfaces.insert(network.interface);
    for (const unsigned interface : interfaces) {
        // Fails from the second time on, and where there is no multicast, which sending reports.
        static_cast<void>(socket.join_group(mdns_group.address, interface));
        const auto sent = co_await socket.send(query, mdns_group, interface);
        if (!sent)
            platform::log_debug("cast", "no mDNS query on interface {}: {}", interface,
                                sent.error().message());
    }
}

void publish(const MdnsCache& cache, const ReceiverListHandler& on_change) {
    auto receivers = cache.receivers();
    for (const CastDeviceInfo& receiver : receivers) home::register_private_term(receiver.name);
    on_change(std::move(receivers));
}

}  // namespace

Result<net::UdpSocket> open_mdns_socket() {
    // Bound to the group, it hears nothing from beyond the link and takes no unicast away from a responder.
    QV_TRY(auto socket, net::UdpSocket::bind(mdns_group, {.reuse_address = true, .reuse_port = true}));
    QV_TRY(socket.set_multicast_hops(255));
    return socket;
}

net::Task<> run_mdns_browse(net::UdpSocket socket, ReceiverListHandler on_change) {
    MdnsCache cache;
    Bytes buffer(max_message_size);
    auto browse_interval = first_browse_interval;
    auto next_browse = net::now();
    auto next_query = next_browse;
    auto quiet_until = next_browse;
    for (;;) {
        if (const auto now = net::now(); now >= next_query) {
            if (cache.expire(now)) publish(cache, on_change);
            auto questions = cache.open_questions(now);
            if (now >= next_browse) {
                questions.insert(questions.begin(), browse_question());
                next_browse = now + browse_interval;
                browse_interval = std::min(2 * browse_interval, max_browse_interval);
            }
            quiet_until = now + min_query_gap;
            next_query = std::max(quiet_until, std::min(next_browse, cache.next_deadline(now)));
            if (!questions.empty()) co_await send_query(socket, std::move(questions));
        }
        // A full response takes milliseconds, so a flood of them must not have the worker to itself.
        co_await net::yield_now();
        const auto datagram = co_await net::with_deadline(next_query, socket.receive(buffer));
        if (!datagram || datagram->from.port != mdns_group.port) continue;
        const auto records = decode_dns_response(ByteView(buffer.data(), datagram->size));
        if (!records) continue;
        const bool news = cache.add(*records, net::now());
        if (news) publish(cache, on_change);
        // News may leave questions open, and a record that was renewed may have a shorter life.
        next_query =
            std::max(quiet_until, std::min(next_query, news ? net::now() : cache.next_deadline(net::now())));
    }
}

}  // namespace qv::cast
