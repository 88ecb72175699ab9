// Finding receivers where multicast does not get through: by asking every address of the local networks.
#pragma once

#include <vector>

#include "base/address.h"
#include "src/cast/discovery/mdns_browse.h"

namespace qv::cast {

// Sweeps, 128 addresses at a time, pauses for 12 s and sweeps again. A receiver is dropped when it has missed
// two sweeps in a row. Never ends by itself.
net::Task<Result<>> discover_cast_receivers(std::vector<IpAddress> hints, ReceiverListHandler on_change);

}  // namespace qv::cast
