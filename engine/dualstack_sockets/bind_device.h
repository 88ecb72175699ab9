// The one network interface that all of the engine's traffic is kept to, such as a VPN's.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/address.h"
#include "base/result.h"

namespace qv::sockets {

struct BindDevice {
    std::string name;    // "tun0", as net/ takes it
    unsigned index = 0;  // never 0

    // False for a VPN's that went and came back under its name: sockets stay bound to the one that is gone.
    bool operator==(const BindDevice&) const = default;
};

// Fails with "invalid bind device" when the machine has no such interface.
Result<BindDevice> resolve_bind_device(std::string_view name);

// The interface's first IPv4 address that is not link-local, as it is now.
std::optional<IpAddress> bind_device_ipv4_address(const BindDevice& device);

}  // namespace qv::sockets
