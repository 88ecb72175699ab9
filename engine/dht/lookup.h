// Kademlia's iterative lookups: ask the nodes nearest to a target, then the nodes that they name, a few hops
// deep. Every node worth asking is asked at once; the node's rate limit sets the pace. Destroying a lookup's
// task ends its queries.
#pragma once

#include <memory>
#include <vector>

#include "engine/dht/dht_node.h"

namespace qv::dht {

// Fills the routing tables with the nodes on the way to `target`. Fails when nobody answered.
net::Task<Result<>> find_node_lookup(std::shared_ptr<DhtNode> node, Id160 target,
                                     std::vector<Endpoint> initial);

struct PeerSearch {
    Id160 info_hash;
    std::optional<std::uint16_t> announce_port;
    net::Sender<Endpoint> peers;
};

// Searches from the routing table of one family, over and over. Never ends.
net::Task<> get_peers_lookup(std::shared_ptr<DhtNode> node, PeerSearch search, Family family);

}  // namespace qv::dht
