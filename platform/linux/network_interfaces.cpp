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

// The kernel answers in records that begin with their own length and are padded to four bytes. Takes the
// first one off, its head read into `head`; nothing when the rest is no record.
template <class Head, class Length>
std::optional<std::string_view> take_record(std::string_view& bytes, Head& head, Length Head::*own_length) {
    if (bytes.size() < sizeof head) return std::nullopt;
    std::memcpy(&head, bytes.data(), sizeof head);
    const std::size_t length = head.*own_length;
    if (length < sizeof head || length > bytes.size()) return std::nullopt;
    const auto content = bytes.substr(sizeof head, length - sizeof head);
    bytes.remove_prefix(std::min<std::size_t>(bytes.size(), (length + 3) & ~std::size_t{3}));
    return content;
}

using Attributes = std::map<int, std::string_view>;  // the bytes of each, by its number

Attributes attributes_in(std::string_view bytes) {
    Attributes attributes;
    rtattr head{};
    while (const auto content = take_record(bytes, head, &rtattr::rta_len))
        attributes[head.rta_type & NLA_TYPE_MASK] = *content;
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

    std::array<char, 65536> answer;
    for (;;) {
        const ssize_t count =
            uninterrupted([&] { return ::recv(socket.get(), answer.data(), answer.size(), 0); });
        if (count < 0) return fail_system(errno);
        std::string_view rest(answer.data(), static_cast<std::size_t>(count));
        nlmsghdr head{};
        while (const auto content = take_record(rest, head, &nlmsghdr::nlmsg_len)) {
            if (head.nlmsg_type == NLMSG_DONE) return {};
            if (head.nlmsg_type == NLMSG_ERROR) return fail("the system does not list its network");
            Record record{};
            if (content->size() < sizeof record) continue;
            std::memcpy(&record, content->data(), sizeof record);
            use(record, attributes_in(content->substr(sizeof record)));
        }
    }
}

InterfaceType type_of(const ifinfomsg& link, const Attributes& attributes) {
    std::string_view driver;
    if (const auto details = attributes.find(IFLA_LINKINFO); details != attributes.end()) {
        auto inner = attributes_in(details->second);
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
