#include "platform/network_interfaces.h"

#include <ifaddrs.h>
#include <net/if.h>
#include <net/if_arp.h>
#include <netinet/in.h>
#include <netpacket/packet.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <memory>
#include <sstream>

#include "platform/files.h"

namespace qv::platform {

namespace {

struct FreeAddresses {
    void operator()(ifaddrs* list) const { ::freeifaddrs(list); }
};

InterfaceType type_of(const std::string& name, unsigned hardware) {
    const std::filesystem::path details = "/sys/class/net/" + name;
    switch (hardware) {
        case ARPHRD_LOOPBACK: return InterfaceType::loopback;
        case ARPHRD_PPP:
        case ARPHRD_TUNNEL:
        case ARPHRD_TUNNEL6:
        case ARPHRD_SIT:
        case ARPHRD_IPGRE:
        case ARPHRD_NONE:
            return InterfaceType::vpn;  // the last are WireGuard and tunnels without a hardware address
        case ARPHRD_ETHER:
            if (path_exists(details / "tun_flags")) return InterfaceType::vpn;
            if (path_exists(details / "phy80211")) return InterfaceType::wifi;
            return InterfaceType::ethernet;
        default: return InterfaceType::other;
    }
}

std::optional<IpAddress> address_in(const sockaddr* socket) {
    if (!socket) return std::nullopt;
    if (socket->sa_family == AF_INET) {
        std::array<std::uint8_t, 4> bytes;
        std::memcpy(bytes.data(), &reinterpret_cast<const sockaddr_in*>(socket)->sin_addr, bytes.size());
        return IpAddress(bytes);
    }
    if (socket->sa_family == AF_INET6) {
        std::array<std::uint8_t, 16> bytes;
        std::memcpy(bytes.data(), &reinterpret_cast<const sockaddr_in6*>(socket)->sin6_addr, bytes.size());
        return IpAddress(bytes);
    }
    return std::nullopt;
}

unsigned bits_of(const sockaddr* mask) {
    const auto address = address_in(mask);
    unsigned bits = 0;
    if (address) {
        for (std::uint8_t byte : address->bytes()) bits += static_cast<unsigned>(std::popcount(byte));
    }
    return bits;
}

// Reads the default routes from the kernel's two tables. A line of the first one:
//     eth0  00000000  0101A8C0  0003  0  0  100  00000000 …     (addresses as numbers of this machine)
// and of the second:
//     00…0 00  00…0 00  fe80…01  00000400 … … 00000003  eth0    (addresses byte by byte)
void add_gateways(std::vector<NetworkInterface>& interfaces) {
    const auto named = [&](const std::string& name) {
        return std::ranges::find(interfaces, name, &NetworkInterface::name);
    };
    std::string line;
    std::istringstream routes(read_file("/proc/net/route").value_or(""));
    while (std::getline(routes, line)) {
        std::istringstream fields(line);
        std::string name, destination, gateway, flags, references, uses, mask;
        std::uint32_t metric = 0;
        fields >> name >> destination >> gateway >> flags >> references >> uses >> metric >> mask;
        auto interface = named(name);
        if (!fields || interface == interfaces.end() || destination != "00000000" || mask != "00000000")
            continue;
        const auto number = static_cast<std::uint32_t>(std::stoul(gateway, nullptr, 16));
        if (number == 0 || (interface->gateway && interface->metric <= metric)) continue;
        interface->gateway = IpAddress(std::bit_cast<std::array<std::uint8_t, 4>>(number));
        interface->metric = metric;
    }
    std::istringstream routes_v6(read_file("/proc/net/ipv6_route").value_or(""));
    while (std::getline(routes_v6, line)) {
        std::istringstream fields(line);
        std::string destination, bits, source, source_bits, gateway, metric, references, uses, flags, name;
        fields >> destination >> bits >> source >> source_bits >> gateway >> metric >> references >> uses >>
            flags >> name;
        auto interface = named(name);
        if (!fields || interface == interfaces.end() || interface->gateway || bits != "00") continue;
        std::array<std::uint8_t, 16> bytes{};
        for (std::size_t i = 0; i < bytes.size() && gateway.size() == 32; ++i) {
            bytes[i] = static_cast<std::uint8_t>(std::stoul(gateway.substr(2 * i, 2), nullptr, 16));
        }
        if (const IpAddress address(bytes); !address.is_unspecified()) interface->gateway = address;
    }
}

}  // namespace

Result<std::vector<NetworkInterface>> network_interfaces() {
    ifaddrs* first = nullptr;
    if (::getifaddrs(&first) != 0) return fail_system(errno);
    const std::unique_ptr<ifaddrs, FreeAddresses> list(first);

    // One record for each interface comes first, then one for each address.
    std::vector<NetworkInterface> interfaces;
    for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
        if (entry->ifa_addr && entry->ifa_addr->sa_family == AF_PACKET) {
            const auto* link = reinterpret_cast<const sockaddr_ll*>(entry->ifa_addr);
            NetworkInterface interface;
            interface.name = entry->ifa_name;
            interface.index = static_cast<unsigned>(link->sll_ifindex);
            interface.type = type_of(interface.name, link->sll_hatype);
            interface.up = (entry->ifa_flags & IFF_UP) != 0 && (entry->ifa_flags & IFF_RUNNING) != 0;
            interfaces.push_back(std::move(interface));
        } else if (const auto address = address_in(entry->ifa_addr)) {
            const std::string name = entry->ifa_name;
            auto interface = std::ranges::find(interfaces, name, &NetworkInterface::name);
            if (interface != interfaces.end()) {
                interface->addresses.push_back({*address, bits_of(entry->ifa_netmask)});
            }
        }
    }
    add_gateways(interfaces);
    return interfaces;
}

}  // namespace qv::platform
