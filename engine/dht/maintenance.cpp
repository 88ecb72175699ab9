#include "engine/dht/maintenance.h"

#include "engine/dht/dht_log.h"
#include "engine/dht/lookup.h"
#include "net/task_set.h"

namespace qv::dht {

namespace {

constexpr auto ping_interval = inactivity_timeout / 4;

// A set that nobody waits for holds on to the results of its tasks.
template <class T>
void forget_finished(net::TaskSet<T>& tasks) {
    while (tasks.try_next()) {
    }
}

net::Task<> ping(std::shared_ptr<DhtNode> node, Contact contact) {
    const Query query = PingRequest{node->id()};
    const auto answer = co_await node->request_and_mark(query, contact);
    if (!answer)
        platform::log_debug(log_target, "error: {} addr={}", answer.error().message(),
                            contact.address.text());
}

net::Task<> run_pinger(std::shared_ptr<DhtNode> node, Family family) {
    net::TaskSet<> pings;
    net::Interval scans(ping_interval);
    for (std::uint64_t iteration = 0;; ++iteration) {
        co_await scans.tick();
        forget_finished(pings);
        const auto doubtful =
            node->with_table(family, [](RoutingTable& table) { return table.doubtful_contacts(net::now()); });
        platform::log_trace(log_target, "iteration {}, pinging {} nodes", iteration, doubtful.size());
        for (const Contact& contact : doubtful) pings.add(ping(node, contact));
    }
}

net::Task<Result<>> refresh_bucket(const std::shared_ptr<DhtNode>& node, Family family,
                                   const IdRange& bucket) {
    const Id160 target = bucket.random_id();
    const auto closest =
        node->with_table(family, [&](RoutingTable& table) { return table.closest_to(target, net::now()); });
    std::vector<Endpoint> addresses;
    std::ranges::transform(closest, std::back_inserter(addresses), &Contact::address);
    return find_node_lookup(node, target, std::move(addresses));
}

net::Task<> run_bucket_refresher(std::shared_ptr<DhtNode> node, Family family) {
    net::TaskSet<Result<>> lookups;  // a failed one has logged its steps, and its bucket comes up again
    net::Interval scans(inactivity_timeout);
    co_await scans.tick();  // the first tick is at once
    for (std::uint64_t iteration = 0;; ++iteration) {
        co_await scans.tick();
        forget_finished(lookups);
        const auto stale =
            node->with_table(family, [](RoutingTable& table) { return table.stale_buckets(net::now()); });
        platform::log_trace(log_target, "iteration {}, refreshing {} buckets", iteration, stale.size());
        for (const IdRange& bucket : stale) lookups.add(refresh_bucket(node, family, bucket));
    }
}

}  // namespace

net::Task<> maintain_table(std::shared_ptr<DhtNode> node, Family family) {
    co_await net::join(run_pinger(node, family), run_bucket_refresher(node, family));
}

}  // namespace qv::dht
