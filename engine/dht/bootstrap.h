// How a node finds its first contacts: it looks its own id up through well-known hosts.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/dht/dht_node.h"

namespace qv::dht {

// Tries all hosts ("host:port") at once, each again and again with a back-off, for up to a day. Ends when
// each has answered or was given up, and fails when none answered.
net::Task<Result<>> run_bootstrap(std::shared_ptr<DhtNode> node, std::vector<std::string> hosts);

}  // namespace qv::dht
