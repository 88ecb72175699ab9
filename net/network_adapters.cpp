#include "net/network_adapters.h"

#include <algorithm>
#include <limits>

#include "platform/log.h"

namespace qv::net {
namespace {

bool is_usable(const IpAddress& address) {
    return !address.is_unspecified() && !address.is_loopback() && !address.is_link_local();
}

std::uint32_t combined_metric(const platform::NetworkInterface& interface) {
    constexpr std::uint64_t metric_weight = 1000;
    return static_cast<std::uint32_t>(std::min<std::uint64_t>(
        interface.metric * metric_weight + interface.index, std::numeric_limits<std::uint32_t>::max()));
}

}  // namespace

const IpAddress& NetworkAdapter::addr() const {
    const auto v4 = std::ranges::find_if(addrs, &IpAddress::is_v4);
    return v4 == addrs.end() ? addrs.front() : *v4;
}

std::vector<NetworkAdapter> usable_adapters(std::span<const platform::NetworkInterface> interfaces) {
    using platform::InterfaceType;
    std::vector<NetworkAdapter> adapters;
    for (const platform::NetworkInterface& interface : interfaces) {
        if (!interface.up || interface.type == InterfaceType::loopback) continue;
        NetworkAdapter adapter{.name = interface.name,
                               .metric = combined_metric(interface),
                               .vpn = interface.type == InterfaceType::tunnel,
                               .uplink = interface.type == InterfaceType::card && interface.gateway};
        for (const platform::InterfaceAddress& own : interface.addresses) {
            if (is_usable(own.address)) adapter.addrs.push_back(own.address);
        }
        if (!adapter.addrs.empty()) adapters.push_back(std::move(adapter));
    }
    return adapters;
}

std::vector<NetworkAdapter> list_network_adapters() {
    const auto interfaces = platform::network_interfaces();
    if (interfaces) return usable_adapters(*interfaces);
    platform::log_warn("net", "cannot list the network interfaces: {}", interfaces.error().message());
    return {};
}

}  // namespace qv::net
