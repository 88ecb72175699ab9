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
    card,    // cable or Wi-Fi, and whatever behaves the same: bridges, a container's own end
    tunnel,  // what VPNs make: OpenVPN, WireGuard, PPP and others
    loopback,
    other,
};

struct InterfaceAddress {
    IpAddress address;
    unsigned prefix_bits = 0;  // the length of the network's part: 24 for 255.255.255.0
};

struct NetworkInterface {
    std::string name{};  // "eth0"; also what a socket is bound to
    unsigned index = 0;
    InterfaceType type = InterfaceType::other;
    bool up = false;
    std::vector<InterfaceAddress> addresses{};  // in the system's order
    // The gateway to everywhere else, when there is one behind this interface, and how much the system would
    // rather take another way: of several routes the one with the lowest metric is used. IPv4 counts before
    // IPv6.
    std::optional<IpAddress> gateway{};
    std::uint32_t metric = 0;
};

// In the system's order, those without an address included.
Result<std::vector<NetworkInterface>> network_interfaces();

}  // namespace qv::platform
