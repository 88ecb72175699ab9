// Whether a router forwards a port (UPnP IGD, of any version). It only asks, and changes nothing there.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "src/dlna/upnp/device_client.h"

namespace qv::dlna {

struct PortMapping {
    std::string state;                  // "mapped", "unmapped" or "no_router"
    std::optional<std::string> detail;  // where the port leads; for "no_router" the last refusal
};

// For a TCP port. Takes 3 s or more.
net::Task<PortMapping> query_port_mapping(DeviceClient client, std::uint16_t port);

}  // namespace qv::dlna
