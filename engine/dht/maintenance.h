// Keeps one routing table alive (BEP 5): pings the contacts that have become doubtful, and looks a random id
// up in each bucket that has been silent for a quarter of an hour.
#pragma once

#include <memory>

#include "engine/dht/dht_node.h"

namespace qv::dht {

// Never ends.
net::Task<> maintain_table(std::shared_ptr<DhtNode> node, Family family);

}  // namespace qv::dht
