#include "src/cast/discovery/local_networks.h"

#include <algorithm>
#include <array>
#include <unordered_set>

#include "base/big_endian.h"
#include "base/text.h"
#include "net/udp.h"
#include "platform/log.h"
#include "platform/network_interfaces.h"

namespace qv::cast {

namespace {

constexpr unsigned min_swept_prefix = 22;
constexpr unsigned max_swept_prefix = 30;

bool has_virtual_name(const platform::NetworkInterface& interface) {
    constexpr std::array prefixes{"docker", "veth", "br-", "virbr",     "vmnet", "vboxnet",
                                  "tun",    "tap",  "wg",  "tailscale", "zt"};
    return std::ranges::any_of(prefixes, [&](const char* prefix) {
        return starts_with_ignoring_ascii_case(interface.name, prefix);
    });
}

std::vector<IpAddress> hosts_of(const LocalNetwork& network) {
    const unsigned prefix = network.prefix_bits < min_swept_prefix ? 24 : network.prefix_bits;
    const std::uint32_t host_mask = ~std::uint32_t{0} >> prefix;
    const std::uint32_t base = read_big_endian<std::uint32_t>(network.address.bytes()) & ~host_mask;
    std::vector<IpAddress> hosts;
    for (std::uint32_t host = 1; host < host_mask; ++host) {
        std::array<std::uint8_t, 4> bytes{};
        write_big_endian<std::uint32_t>(bytes, base | host);
        hosts.emplace_back(bytes);
    }
    return hosts;
}

}  // namespace

std::vector<LocalNetwork> local_networks() {
    const auto interfaces = platform::network_interfaces();
    if (!interfaces) {
        platform::log_warn("cast", "cannot list the network interfaces: {}", interfaces.error().message());
        return {};
    }
    std::vector<LocalNetwork> networks;
    for (const auto& interface : *interfaces) {
        const bool is_virtual =
            interface.type == platform::InterfaceType::tunnel || has_virtual_name(interface);
        for (const auto& [address, prefix_bits] : interface.addresses) {
            if (!interface.up || !address.is_v4() || address.is_loopback() || address.is_link_local())
                continue;
            networks.push_back({address, prefix_bits, interface.index, is_virtual});
        }
    }
    return networks;
}

std::optional<IpAddress> local_address_toward(const IpAddress& device,
                                              std::span<const LocalNetwork> networks) {
    if (device.is_loopback()) return device;
    if (networks.empty()) return std::nullopt;
    const auto shared =
        std::ranges::find_if(networks, [&](const LocalNetwork& network) { return network.holds(device); });
    if (shared != networks.end()) return shared->address;
    const auto source = net::source_address_toward(device);
    const bool is_listed = source && std::ranges::count(networks, *source, &LocalNetwork::address) > 0;
    return is_listed ? *source : networks.front().address;
}

std::vector<IpAddress> parse_receiver_hints(std::span<const std::string> hints) {
    std::vector<IpAddress> addresses;
    for (const std::string& hint : hints) {
        if (const auto address = IpAddress::parse(hint); address && address->is_v4())
            addresses.push_back(*address);
    }
    return addresses;
}

std::vector<IpAddress> usable_lan_interfaces(std::span<const IpAddress> hints,
                                             std::span<const LocalNetwork> networks) {
    std::unordered_set<IpAddress> seen;
    for (const LocalNetwork& network : networks) seen.insert(network.address);
    std::vector<IpAddress> addresses;
    const auto add = [&](const IpAddress& address) {
        if (seen.insert(address).second) addresses.push_back(address);
    };
    for (const IpAddress& hint : hints) {
        if (!hint.is_unspecified() && !hint.is_loopback() && !hint.is_multicast()) add(hint);
    }
    for (const LocalNetwork& network : networks) {
        if (network.is_virtual || !network.address.is_private() || network.prefix_bits > max_swept_prefix)
            continue;
        std::ranges::for_each(hosts_of(network), add);
    }
    return addresses;
}

}  // namespace qv::cast
