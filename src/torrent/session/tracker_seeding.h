// A head start for resolving a magnet link: one announce (BEP 3, BEP 23) to each of its first four HTTP
// trackers. It says that something is left to download, so trackers name their seeders. The torrent's own
// announces follow with the engine's client (engine/torrent/trackers/). This one takes the IPv4 peers of any
// answer that holds them, also of one that the engine would refuse as malformed, and nothing else.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/address.h"
#include "engine/primitives/id160.h"
#include "net/task.h"

namespace qv::torrent {

struct SeedingRequest {
    Id160 info_hash;
    std::vector<std::string> trackers;  // all of the link
    std::uint16_t listen_port = 0;
    // "" is none. When either cannot be used, no tracker is asked.
    std::string proxy;
    std::string device;
};

// The peers in the order of their trackers, each once. Failures are only logged; a silent tracker costs six
// seconds.
net::Task<std::vector<Endpoint>> seed_peers_from_trackers(SeedingRequest request);

}  // namespace qv::torrent
