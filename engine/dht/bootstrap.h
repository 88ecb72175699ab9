// How a node finds its first contacts: it looks its own id up through well-known hosts.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/dht/dht_node.h"

namespace qv::dht {

// Tries all hosts ("host:port") at once, each again and again with a back-off, for up to a day: until it has
// answered and the node has a good contact, since a host that has just started names nobody. Fails when none
// ever answered.
net::Task<Result<>> run_bootstrap(std::shared_ptr<DhtNode> node, std::vector<std::string> hosts);

}  // namespace qv::dht
