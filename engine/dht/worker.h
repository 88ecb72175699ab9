// The one lasting task of a node: it moves datagrams between the socket and the node, bootstraps, and keeps
// the routing tables alive.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/dht/dht_node.h"
#include "net/udp.h"

namespace qv::dht {

// Ends only by failing: when the bootstrap is given up, or the socket can no longer be read. The node is dead
// from then on, and its queries fail at once.
net::Task<Result<>> run_dht_worker(std::shared_ptr<DhtNode> node, net::UdpSocket socket,
                                   net::Receiver<Outgoing> outgoing,
                                   std::vector<std::string> bootstrap_hosts);

}  // namespace qv::dht
