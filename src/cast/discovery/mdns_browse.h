// Finding receivers by multicast DNS (RFC 6762, 6763), over IPv4, beside any other responder on this machine.
#pragma once

#include <functional>
#include <vector>

#include "net/udp.h"
#include "src/cast/discovery/device_info.h"

namespace qv::cast {

// Receives the whole list after each change, on a worker of the runtime.
using ReceiverListHandler = std::function<void(std::vector<CastDeviceInfo> receivers)>;

Result<net::UdpSocket> open_mdns_socket();

// Asks on every interface, also on those that come up later, and listens. Never ends by itself.
net::Task<> run_mdns_browse(net::UdpSocket socket, ReceiverListHandler on_change);

}  // namespace qv::cast
