// The network interfaces of this machine, as they are at the moment of asking.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/address.h"
#include "base/result.h"

namespace qv::platform {

enum class InterfaceType {
    ethernet,  // cards, and whatever behaves like one: bridges, a container's own end
    wifi,
    vpn,  // tunnels of every kind: OpenVPN, WireGuard, PPP
    loopback,
    other,
};

struct InterfaceAddress {
    IpAddress address;
    unsigned prefix_bits = 0;  // the length of the network's part: 24 for 255.255.255.0
};

struct NetworkInterface {
    std::string name;  // "eth0"; also what a socket is bound to
    unsigned index = 0;
    InterfaceType type = InterfaceType::other;
    bool up = false;
    std::vector<InterfaceAddress> addresses;  // in the system's order
    // The route to everywhere else, when one leads through this interface.
    std::optional<IpAddress> gateway;  // IPv4 before IPv6
    std::uint32_t metric = 0;          // of that route over IPv4, lower is preferred; 0 without one
};

// In the system's order, those without an address included.
Result<std::vector<NetworkInterface>> network_interfaces();

}  // namespace qv::platform
