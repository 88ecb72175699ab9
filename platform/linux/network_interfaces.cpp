#include "platform/network_interfaces.h"

#include <linux/if.h>
#include <linux/if_arp.h>
#include <linux/rtnetlink.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <map>
#include <string_view>

#include "platform/descriptor.h"

namespace qv::platform {

namespace {

using Attributes = std::map<int, std::string_view>;  // the bytes of each, by its number

Attributes attributes_in(const void* first, std::size_t length) {
    Attributes attributes;
    auto left = static_cast<unsigned>(length);
    for (const auto* at = static_cast<const rtattr*>(first); RTA_OK(at, left); at = RTA_NEXT(at, left)) {
        attributes[at->rta_type & NLA_TYPE_MASK] = {static_cast<const char*>(RTA_DATA(at)), RTA_PAYLOAD(at)};
    }
    return attributes;
}

std::optional<std::uint32_t> number_in(const Attributes& attributes, int attribute) {
    const auto found = attributes.find(attribute);
    std::uint32_t number = 0;
    if (found == attributes.end() || found->second.size() != sizeof number) return std::nullopt;
    std::memcpy(&number, found->second.data(), sizeof number);
    return number;
}

std::optional<IpAddress> address_in(const Attributes& attributes, int attribute) {
    const auto found = attributes.find(attribute);
    if (found == attributes.end()) return std::nullopt;
    const auto bytes = [&](auto address) {
        std::memcpy(address.data(), found->second.data(), address.size());
        return IpAddress(address);
    };
    if (found->second.size() == 4) return bytes(std::array<std::uint8_t, 4>{});
    if (found->second.size() == 16) return bytes(std::array<std::uint8_t, 16>{});
    return std::nullopt;
}

// Asks the kernel for a whole table ("all links", "all addresses", "all routes") and hands over its records.
template <class Record, class Use>
Result<> read_table(std::uint16_t table, Use use) {
    const Descriptor socket(::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_ROUTE));
    if (!socket) return fail_system(errno);
    struct {
        nlmsghdr header{};
        Record record{};
    } request;
    request.header.nlmsg_len = sizeof request;
    request.header.nlmsg_type = table;
    request.header.nlmsg_flags = NLM_F_REQUEST | NLM_F_DUMP;
    if (::send(socket.get(), &request, sizeof request, 0) < 0) return fail_system(errno);

    alignas(nlmsghdr) std::array<char, 65536> answer;
    for (;;) {
        const ssize_t count =
            uninterrupted([&] { return ::recv(socket.get(), answer.data(), answer.size(), 0); });
        if (count < 0) return fail_system(errno);
        auto left = static_cast<unsigned>(count);
        for (const auto* message = reinterpret_cast<const nlmsghdr*>(answer.data()); NLMSG_OK(message, left);
             message = NLMSG_NEXT(message, left)) {
            if (message->nlmsg_type == NLMSG_DONE) return {};
            const char* content = reinterpret_cast<const char*>(message) + NLMSG_HDRLEN;
            if (message->nlmsg_type == NLMSG_ERROR) {
                return fail_system(-reinterpret_cast<const nlmsgerr*>(content)->error);
            }
            const auto* record = reinterpret_cast<const Record*>(content);
            use(*record, attributes_in(record + 1, message->nlmsg_len - NLMSG_LENGTH(sizeof(Record))));
        }
    }
}

InterfaceType type_of(const ifinfomsg& link, const Attributes& attributes) {
    std::string_view driver;
    if (const auto details = attributes.find(IFLA_LINKINFO); details != attributes.end()) {
        auto inner = attributes_in(details->second.data(), details->second.size());
        driver = inner[IFLA_INFO_KIND];
        driver = driver.substr(0, driver.find('\0'));
    }
    switch (link.ifi_type) {
        case ARPHRD_LOOPBACK: return InterfaceType::loopback;
        // Some tunnels carry whole Ethernet frames and look like a card otherwise.
        case ARPHRD_ETHER: return driver == "tun" ? InterfaceType::tunnel : InterfaceType::card;
        case ARPHRD_NONE:  // no hardware address: WireGuard and most of OpenVPN
        case ARPHRD_PPP:
        case ARPHRD_TUNNEL:
        case ARPHRD_TUNNEL6:
        case ARPHRD_SIT:
        case ARPHRD_IPGRE: return InterfaceType::tunnel;
        default: return InterfaceType::other;
    }
}

}  // namespace

Result<std::vector<NetworkInterface>> network_interfaces() {
    std::vector<NetworkInterface> interfaces;
    const auto with_each = [&](std::optional<std::uint32_t> index, auto use) {
        const auto found = std::ranges::find(interfaces, index.value_or(0), &NetworkInterface::index);
        if (found != interfaces.end()) use(*found);
    };

    QV_TRY(read_table<ifinfomsg>(RTM_GETLINK, [&](const ifinfomsg& link, Attributes attributes) {
        const std::string_view name = attributes[IFLA_IFNAME];
        interfaces.push_back({.name = std::string(name.substr(0, name.find('\0'))),
                              .index = static_cast<unsigned>(link.ifi_index),
                              .type = type_of(link, attributes),
                              .up = (link.ifi_flags & IFF_UP) != 0 && (link.ifi_flags & IFF_RUNNING) != 0});
    }));

    QV_TRY(read_table<ifaddrmsg>(RTM_GETADDR, [&](const ifaddrmsg& record, const Attributes& attributes) {
        // On a link between two machines "address" is the other one's, and "local" ours.
        auto address = address_in(attributes, IFA_LOCAL);
        if (!address) address = address_in(attributes, IFA_ADDRESS);
        with_each(record.ifa_index, [&](NetworkInterface& interface) {
            if (address) interface.addresses.push_back({*address, record.ifa_prefixlen});
        });
    }));

    QV_TRY(read_table<rtmsg>(RTM_GETROUTE, [&](const rtmsg& route, const Attributes& attributes) {
        const auto gateway = address_in(attributes, RTA_GATEWAY);
        if (route.rtm_dst_len != 0 || route.rtm_table != RT_TABLE_MAIN || !gateway) return;
        const auto metric = number_in(attributes, RTA_PRIORITY).value_or(0);
        with_each(number_in(attributes, RTA_OIF), [&](NetworkInterface& interface) {
            const bool better = !interface.gateway || (gateway->is_v4() && interface.gateway->is_v6()) ||
                                (gateway->is_v4() == interface.gateway->is_v4() && metric < interface.metric);
            if (better) {
                interface.gateway = gateway;
                interface.metric = metric;
            }
        });
    }));
    return interfaces;
}

}  // namespace qv::platform
