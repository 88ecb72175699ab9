// Asks the local network's router to forward a port to this machine (UPnP IGD, through libminiupnpc).
#pragma once

#include <cstdint>
#include <string>

#include "base/result.h"
#include "net/task.h"

namespace qv::engine {

// Keeps the port forwarded, for TCP and UDP, until the task is dropped; the mappings are then taken back in
// the background. Without a router it goes on looking for one. `device` is the network interface to look on,
// or "". Ends only when the library is missing, which is not loaded before this call.
net::Task<Result<>> forward_port(std::uint16_t port, std::string device);

}  // namespace qv::engine
