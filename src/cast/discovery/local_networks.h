// The IPv4 networks that this machine is in, and the addresses in them at which receivers may be.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/address.h"

namespace qv::cast {

struct LocalNetwork {
    IpAddress address;  // this machine's
    unsigned prefix_bits = 0;
    unsigned interface = 0;
    bool is_virtual = false;  // a tunnel, or the adapter of containers or virtual machines

    bool holds(const IpAddress& other) const { return other.is_in(address, prefix_bits); }
};

// Those of the interfaces that are up now, in the system's order, without loopback and link-local ones.
std::vector<LocalNetwork> local_networks();

// The address under which a device can reach this machine: that in its network, else that of the route to it,
// else the first. A loopback address is its own answer.
std::optional<IpAddress> local_address_toward(const IpAddress& device,
                                              std::span<const LocalNetwork> networks);

// The texts that are IPv4 addresses.
std::vector<IpAddress> parse_receiver_hints(std::span<const std::string> hints);

// The addresses to sweep, each once: the hints, then the other hosts of every private network that is not
// virtual. Of a network larger than /22 only the /24 around this machine is taken.
std::vector<IpAddress> usable_lan_interfaces(std::span<const IpAddress> hints,
                                             std::span<const LocalNetwork> networks);

}  // namespace qv::cast
