// Through which network interface the torrent session talks.
#pragma once

#include <optional>
#include <span>
#include <string>

#include "base/json.h"
#include "base/result.h"
#include "net/network_adapters.h"
#include "src/torrent/state/session_prefs.h"

namespace qv::torrent {

// The interface to bind to; nothing leaves it to the system. Fails with "route_no_direct" or
// "route_missing:NAME".
Result<std::optional<std::string>> resolve_route_interface(const Route& route,
                                                           std::span<const net::NetworkAdapter> adapters);

// What the viewer can choose from:
//     {"interfaces": [{"name", "label", "addr", "vpn"}], "direct", "via", "via_vpn"}
// "via" is the adapter that has `source`, the address from which the system would reach the internet.
Json describe_interfaces(std::span<const net::NetworkAdapter> adapters,
                         const std::optional<IpAddress>& source);

// The same of this machine as it is now. Sends nothing, but blocks briefly.
Json collect_net_interfaces();

}  // namespace qv::torrent
