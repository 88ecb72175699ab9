// The network interfaces that can carry traffic to other machines, as torrents and casting choose among them.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "base/address.h"
#include "platform/network_interfaces.h"

namespace qv::net {

struct NetworkAdapter {
    std::string name;  // "eth0"; also the device that a socket is bound to
    // At least one, in the system's order; none is unspecified, loopback or link-local.
    std::vector<IpAddress> addrs;
    std::uint32_t metric = 0;  // the route's metric times 1000 plus the interface's index; lower is preferred
    bool vpn = false;          // a tunnel
    bool uplink = false;       // a cable or Wi-Fi with a gateway

    // The first IPv4 address, else the first one.
    const IpAddress& addr() const;
};

// Those that are up and have a usable address, in the system's order; none when the system cannot tell.
// Blocks briefly; any thread.
std::vector<NetworkAdapter> list_network_adapters();

// The same choice among given interfaces.
std::vector<NetworkAdapter> usable_adapters(std::span<const platform::NetworkInterface> interfaces);

}  // namespace qv::net
