#include "src/torrent/session/route.h"

#include <algorithm>

#include "net/udp.h"

namespace qv::torrent {
namespace {

using net::NetworkAdapter;

// Only its route is looked up.
constexpr IpAddress public_address(1, 1, 1, 1);

const NetworkAdapter* direct_adapter(std::span<const NetworkAdapter> adapters) {
    const NetworkAdapter* best = nullptr;
    for (const NetworkAdapter& adapter : adapters) {
        if (adapter.vpn || !adapter.uplink || !adapter.addr().is_v4()) continue;
        if (!best || adapter.metric < best->metric) best = &adapter;
    }
    return best;
}

Json name_of(const NetworkAdapter* adapter) { return adapter ? Json(adapter->name) : Json(); }

}  // namespace

Result<std::optional<std::string>> resolve_route_interface(const Route& route,
                                                           std::span<const NetworkAdapter> adapters) {
    if (const auto* named = std::get_if<InterfaceRoute>(&route)) {
        if (std::ranges::count(adapters, named->name, &NetworkAdapter::name) > 0) return named->name;
        return fail("route_missing:" + named->name, ErrorKind::not_found);
    }
    if (std::holds_alternative<AutoRoute>(route)) return std::nullopt;
    if (const NetworkAdapter* direct = direct_adapter(adapters)) return direct->name;
    return fail("route_no_direct", ErrorKind::not_found);
}

Json describe_interfaces(std::span<const NetworkAdapter> adapters, const std::optional<IpAddress>& source) {
    JsonArray offered;
    const NetworkAdapter* via = nullptr;
    for (const NetworkAdapter& adapter : adapters) {
        if (!via && source && std::ranges::count(adapter.addrs, *source) > 0) via = &adapter;
        if (!adapter.vpn && !adapter.uplink) continue;
        offered.emplace_back(JsonObject{{"name", adapter.name},
                                        {"label", adapter.name},
                                        {"addr", adapter.addr().text()},
                                        {"vpn", adapter.vpn}});
    }
    return JsonObject{{"interfaces", std::move(offered)},
                      {"direct", name_of(direct_adapter(adapters))},
                      {"via", name_of(via)},
                      {"via_vpn", via != nullptr && via->vpn}};
}

Json collect_net_interfaces() {
    const auto source = net::source_address_toward(public_address);
    return describe_interfaces(net::list_network_adapters(), source ? std::optional(*source) : std::nullopt);
}

}  // namespace qv::torrent
