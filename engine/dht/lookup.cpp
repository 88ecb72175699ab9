#include "engine/dht/lookup.h"

#include <map>

#include "base/text.h"
#include "engine/dht/dht_error.h"
#include "engine/dht/dht_log.h"
#include "engine/dht/lookup_nodes.h"
#include "net/task_set.h"

namespace qv::dht {

namespace {

using namespace std::chrono_literals;

constexpr std::size_t node_lookup_capacity = 32;
constexpr std::size_t peer_lookup_capacity = 256;
constexpr Id160 max_announce_distance = max_distance_sharing(16);

// Honest nodes name eight others and stay far below this. One that invents hundreds of ever nearer nodes in
// each answer would otherwise queue queries faster than they can be sent, until memory runs out.
constexpr std::size_t max_pending_queries = 1024;

// In one round of a search. An honest answer holds a hundred or so. A host that poses as many nodes could
// name millions, and the real peers would wait behind them.
constexpr std::size_t max_peers_per_host = 256;

// A search starts over sooner while the table is still filling: after a minute once it is full enough.
constexpr auto reseed_delay_per_contact = 7500ms;
constexpr auto reseed_delay_without_contacts = 1s;

struct Candidate {
    std::optional<Id160> id;  // unknown for the addresses that a node lookup starts from
    Endpoint address;
    unsigned depth = 0;
};

struct Step {
    Candidate asked;
    Result<Answer> answer;
};

net::Task<Step> ask_for_nodes(std::shared_ptr<DhtNode> node, Id160 target, Candidate candidate) {
    const Family family = family_of(candidate.address);
    const Query query = FindNodeRequest{node->id(), target, WantedFamilies::only(family)};
    Step step{candidate, Answer()};
    if (candidate.id) {
        const Contact contact{*candidate.id, candidate.address};
        node->with_table(family, [&](RoutingTable& table) { table.add_node(contact, net::now()); });
        step.answer = co_await node->request_and_mark(query, contact);
    } else {
        step.answer = co_await node->request(query, candidate.address);
    }
    co_return step;
}

net::Task<Step> ask_for_peers(std::shared_ptr<DhtNode> node, Id160 info_hash, Candidate candidate) {
    const Query query =
        GetPeersRequest{node->id(), info_hash, WantedFamilies::only(family_of(candidate.address))};
    auto answer = co_await node->request(query, candidate.address);
    co_return Step{candidate, std::move(answer)};
}

// One lookup of either kind. Its queries run as tasks of their own; everything else belongs to the one task
// that owns it.
class Lookup {
public:
    Lookup(std::shared_ptr<DhtNode> node, const Id160& target)
        : node_(std::move(node)), target_(target), nodes_(target, node_lookup_capacity) {}
    Lookup(std::shared_ptr<DhtNode> node, PeerSearch search)
        : node_(std::move(node)),
          target_(search.info_hash),
          search_(std::move(search)),
          nodes_(target_, peer_lookup_capacity) {}

    void ask(const Candidate& candidate) {
        pending_.add((search_ ? ask_for_peers : ask_for_nodes)(node_, target_, candidate));
    }

    void start_round(const std::vector<Contact>& seeds) {
        peers_named_by_.clear();
        for (const Contact& contact : seeds) ask({contact.id, contact.address});
    }

    bool has_pending_queries() const { return !pending_.empty(); }

    // Waits for a query to end and acts on its outcome. Returns whether it succeeded.
    net::Task<bool> step() {
        const Step ended = co_await pending_.wait_next();
        const auto followed = follow(ended);
        if (!followed) {
            platform::log_debug(log_target, "error: {} addr={}", followed.error().message(),
                                ended.asked.address.text());
        }
        co_return followed.has_value();
    }

private:
    Result<> follow(const Step& step) {
        if (!step.answer) return fail(step.answer.error());
        const auto* response = std::get_if<Response>(&*step.answer);
        const bool returned_peers = response && response->values && !response->values->empty();
        nodes_.mark_answered(step.asked.address, returned_peers);
        if (!response) {
            const auto& error = std::get<ErrorDescription>(*step.answer);
            platform::log_debug(log_target, "error response: {} {}", error.code,
                                qv::quoted(error.description));
            return fail(errors::error_response());
        }
        QV_TRY(announce_to(step.asked, *response));
        if (returned_peers) QV_TRY(hand_over(*response->values, step.asked.address.address));
        if (response->nodes) consider(*response->nodes, step.asked.depth);
        if (response->nodes6) consider(*response->nodes6, step.asked.depth);
        return {};
    }

    Result<> announce_to(const Candidate& asked, const Response& response) {
        if (!search_ || !search_->announce_port || !asked.id || !response.token) return {};
        if (asked.id->distance_to(target_) > max_announce_distance) {
            if (tracing())
                platform::log_trace(log_target, "not announcing, {} is too far from {}", asked.id->hex(),
                                    target_.hex());
            return {};
        }
        const AnnouncePeer announce{.id = node_->id(),
                                    .info_hash = target_,
                                    .port = *search_->announce_port,
                                    .token = *response.token};
        return node_->send_without_waiting(announce, asked.address);
    }

    Result<> hand_over(const std::vector<Endpoint>& peers, const IpAddress& host) {
        std::size_t& named = peers_named_by_[host];
        for (const Endpoint& peer : peers) {
            if (++named > max_peers_per_host) break;
            if (!search_ || !search_->peers.push(peer)) return fail(errors::receiver_dead());
        }
        return {};
    }

    void consider(const std::vector<Contact>& contacts, unsigned depth) {
        for (const Contact& contact : contacts) {
            const bool admitted =
                pending_.size() < max_pending_queries && nodes_.should_request(contact, depth, net::now());
            if (tracing()) {
                platform::log_trace(log_target, "should_request={}, id={}, addr={}, depth={}/{}", admitted,
                                    contact.id.hex(), contact.address.text(), depth, LookupNodes::max_depth);
            }
            if (admitted) ask({contact.id, contact.address, depth + 1});
        }
    }

    std::shared_ptr<DhtNode> node_;
    Id160 target_;
    std::optional<PeerSearch> search_;  // nothing for a node lookup
    LookupNodes nodes_;
    std::map<IpAddress, std::size_t> peers_named_by_;  // in this round
    net::TaskSet<Step> pending_;
};

net::Task<> step_forever(Lookup& lookup) {
    for (;;) co_await lookup.step();
}

net::Task<> seed_forever(Lookup& lookup, DhtNode& node, Id160 info_hash, Family family) {
    for (std::uint64_t iteration = 0;; ++iteration) {
        platform::log_trace(log_target, "iteration {}", iteration);
        const auto closest = node.with_table(
            family, [&](RoutingTable& table) { return table.closest_to(info_hash, net::now()); });
        lookup.start_round(closest);
        const net::Clock::duration delay =
            closest.empty() ? reseed_delay_without_contacts : reseed_delay_per_contact * std::ssize(closest);
        co_await net::sleep_for(delay);
    }
}

}  // namespace

net::Task<Result<>> find_node_lookup(std::shared_ptr<DhtNode> node, Id160 target,
                                     std::vector<Endpoint> initial) {
    Lookup lookup(std::move(node), target);
    for (const Endpoint& address : initial) lookup.ask({.address = address});
    std::size_t successes = 0;
    std::size_t failures = 0;
    while (lookup.has_pending_queries()) {
        const bool succeeded = co_await lookup.step();
        ++(succeeded ? successes : failures);
    }
    if (successes == 0) co_return fail(errors::no_successful_lookups(failures));
    platform::log_debug(log_target, "finished, successes = {}, errors = {}, initial_addrs = {}", successes,
                        failures, initial.size());
    co_return Result<>();
}

net::Task<> get_peers_lookup(std::shared_ptr<DhtNode> node, PeerSearch search, Family family) {
    const Id160 info_hash = search.info_hash;
    Lookup lookup(node, std::move(search));
    co_await net::join(seed_forever(lookup, *node, info_hash, family), step_forever(lookup));
}

}  // namespace qv::dht
