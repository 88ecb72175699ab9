#include "engine/dht/bootstrap.h"

#include "base/numbers.h"
#include "engine/dht/dht_error.h"
#include "engine/dht/dht_log.h"
#include "engine/dht/lookup.h"
#include "net/backoff.h"
#include "net/resolve.h"
#include "net/task_set.h"

namespace qv::dht {

namespace {

using namespace std::chrono_literals;

constexpr net::BackoffPolicy retry_policy{
    .first_delay = 1s, .factor = 2, .max_delay = 60s, .total_budget = 24h};

net::Task<Result<std::vector<Endpoint>>> resolve_host(std::string host) {
    if (const auto literal = Endpoint::parse(host)) co_return std::vector(1, *literal);
    const std::size_t colon = host.rfind(':');
    const auto port =
        colon == std::string::npos ? std::nullopt : parse_number<std::uint16_t>(host.substr(colon + 1));
    if (!port) co_return fail("invalid socket address", ErrorKind::invalid_input);
    co_return co_await net::resolve(host.substr(0, colon), *port);
}

bool has_good_contact(DhtNode& node) {
    return std::ranges::any_of(std::array{Family::v4, Family::v6}, [&](Family family) {
        return node.with_table(family,
                               [](const RoutingTable& table) { return table.has_good_contact(net::now()); });
    });
}

net::Task<Result<>> try_host(std::shared_ptr<DhtNode> node, std::string host) {
    const auto addresses = co_await resolve_host(host);
    if (!addresses) co_return fail(errors::bootstrap_lookup(host, addresses.error()));
    std::vector<Endpoint> v4;
    std::vector<Endpoint> v6;
    for (const Endpoint& address : *addresses) (address.address.is_v4() ? v4 : v6).push_back(address);
    const auto results =
        co_await net::join(find_node_lookup(node, node->id(), v4), find_node_lookup(node, node->id(), v6));
    co_return std::get<0>(results) ? std::get<0>(results) : std::get<1>(results);
}

// Returns whether the host ever answered. One that has just started names nobody, and is asked again.
net::Task<bool> bootstrap_host(std::shared_ptr<DhtNode> node, std::string host) {
    net::Backoff backoff(retry_policy);
    for (bool has_answered = false;;) {
        const auto attempt = co_await try_host(node, host);
        has_answered |= attempt.has_value();
        if (has_answered && has_good_contact(*node)) co_return true;
        const auto delay = backoff.next();
        if (!delay) co_return has_answered;
        if (!attempt) {
            platform::log_warn(log_target, "error in bootstrap: {} retry_in={} addr={}",
                               attempt.error().message(), duration_text(*delay), host);
        }
        co_await net::sleep_for(*delay);
    }
}

}  // namespace

net::Task<Result<>> run_bootstrap(std::shared_ptr<DhtNode> node, std::vector<std::string> hosts) {
    net::TaskSet<bool> attempts;
    for (const std::string& host : hosts) attempts.add(bootstrap_host(node, host));
    bool any_answered = false;
    while (!attempts.empty()) {
        const bool answered = co_await attempts.wait_next();
        any_answered |= answered;
    }
    if (!any_answered) co_return fail(errors::bootstrap_failed());
    co_return Result<>();
}

}  // namespace qv::dht
