#include "engine/dualstack_sockets/multicast.h"

#include <algorithm>
#include <utility>

#include "engine/dualstack_sockets/sockets.h"
#include "platform/log.h"

namespace qv::sockets {

namespace {

constexpr std::string_view log_target = "tavex::sockets";

// The scopes of IPv6 groups (RFC 4291, 2.7).
enum class Scope : std::uint8_t { link_local = 2, site_local = 5 };

bool is_group_of(const IpAddress& address, Scope scope) {
    const auto bytes = address.bytes();
    return address.is_v6() && address.is_multicast() && (bytes[1] & 0x0f) == std::to_underlying(scope) &&
           std::ranges::all_of(bytes.subspan(2, 6), [](std::uint8_t byte) { return byte == 0; });
}

bool is_unique_local(const IpAddress& address) {
    return address.is_in(IpAddress(std::array<std::uint8_t, 16>{0xfc}), 7);
}

std::vector<platform::NetworkInterface> interfaces_to_use(const std::optional<BindDevice>& device) {
    auto interfaces = platform::network_interfaces().value_or(std::vector<platform::NetworkInterface>());
    if (device) std::erase_if(interfaces, [&](const auto& other) { return other.index != device->index; });
    return interfaces;
}

// Messages leave by the interface's index, so two addresses of one interface make one target.
void add_distinct(std::vector<MulticastTarget>& targets, const MulticastTarget& target) {
    const bool known = std::ranges::any_of(targets, [&](const MulticastTarget& other) {
        return other.interface_index == target.interface_index && other.group == target.group;
    });
    if (!known) targets.push_back(target);
}

bool is_private_v4(const IpAddress& address) {
    return address.is_v4() && (address.is_private() || address.is_loopback());
}

}  // namespace

Result<MulticastSocket> MulticastSocket::create(const Endpoint& address, const MulticastGroups& groups,
                                                const std::optional<BindDevice>& device) {
    if (groups.link_local && !is_group_of(groups.link_local->address, Scope::link_local))
        return fail("provided link-local address is not link-local", ErrorKind::invalid_input);
    if (!is_group_of(groups.site_local.address, Scope::site_local))
        return fail("provided site-local address is not site-local", ErrorKind::invalid_input);
    auto interfaces = interfaces_to_use(device);
    if (interfaces.empty()) return fail("no network interfaces found", ErrorKind::not_found);

    const BindOptions options{.device = device, .request_dualstack = true, .reuse_address = true};
    QV_TRY(auto udp, bind_dualstack_udp_socket(address, options));
    MulticastSocket socket(std::move(udp), groups, std::move(interfaces));
    constexpr unsigned chosen_by_system = 0;
    bool joined = !socket.is_v6() && socket.join(groups.v4.address, chosen_by_system);
    for (const auto& interface : socket.interfaces_) joined |= socket.join_groups_on(interface);
    if (!joined) return fail("did not join any multicast groups");
    return socket;
}

bool MulticastSocket::join(const IpAddress& group, unsigned interface_index) {
    const int version = group.is_v4() ? 4 : 6;
    platform::log_trace(log_target, "joining multicast v{} group multiaddr={} interface={}", version,
                        group.text(), interface_index);
    const auto joined = socket_.join_group(group, interface_index);
    if (!joined) {
        platform::log_debug(log_target, "error joining multicast v{} group: {} multiaddr={} interface={}",
                            version, joined.error().message(), group.text(), interface_index);
    }
    return joined.has_value();
}

bool MulticastSocket::join_groups_on(const platform::NetworkInterface& interface) {
    const auto has_address = [&](auto matches) {
        return std::ranges::any_of(interface.addresses, matches, &platform::InterfaceAddress::address);
    };
    bool joined = has_address(is_private_v4) && join(groups_.v4.address, interface.index);
    if (!is_v6()) return joined;
    if (has_address([](const IpAddress& own) { return own.is_v6() && !own.is_link_local(); }))
        joined |= join(groups_.site_local.address, interface.index);
    if (groups_.link_local &&
        has_address([](const IpAddress& own) { return own.is_v6() && own.is_link_local(); }))
        joined |= join(groups_.link_local->address, interface.index);
    return joined;
}

std::optional<Endpoint> MulticastSocket::link_local_group_on(unsigned interface_index) const {
    if (!groups_.link_local) return std::nullopt;
    return Endpoint{groups_.link_local->address, groups_.link_local->port, interface_index};
}

std::optional<Endpoint> MulticastSocket::group_for(const IpAddress& own, unsigned interface_index) const {
    if (is_private_v4(own)) return groups_.v4;
    if (own.is_v4() || !is_v6()) return std::nullopt;
    if (own.is_link_local()) return link_local_group_on(interface_index);
    if (is_unique_local(own)) return groups_.site_local;
    return std::nullopt;
}

std::optional<Endpoint> MulticastSocket::reply_group_for(const Endpoint& remote,
                                                         const platform::InterfaceAddress& own,
                                                         unsigned interface_index) const {
    if (remote.address.is_v6() && remote.address.is_link_local()) {
        const bool same_link = own.address.is_v6() && remote.scope == interface_index;
        return same_link ? link_local_group_on(interface_index) : std::nullopt;
    }
    if (!remote.address.is_in(own.address, own.prefix_bits)) return std::nullopt;
    if (remote.address.is_v4()) return groups_.v4;
    if (is_unique_local(remote.address)) return groups_.site_local;
    return std::nullopt;
}

std::vector<MulticastTarget> MulticastSocket::targets() const {
    std::vector<MulticastTarget> targets;
    for (const auto& interface : interfaces_) {
        for (const auto& own : interface.addresses) {
            if (const auto group = group_for(own.address, interface.index)) {
                add_distinct(targets, {*group, interface.index, own.address});
            } else {
                platform::log_trace(log_target, "ignoring address oif_id={} addr={}", interface.index,
                                    own.address.text());
            }
        }
    }
    return targets;
}

std::vector<MulticastTarget> MulticastSocket::targets_for_reply(const Endpoint& remote) const {
    std::vector<MulticastTarget> targets;
    for (const auto& interface : interfaces_) {
        for (const auto& own : interface.addresses) {
            if (const auto group = reply_group_for(remote, own, interface.index))
                add_distinct(targets, {*group, interface.index, own.address});
        }
    }
    return targets;
}

bool MulticastSocket::is_on_link(const IpAddress& remote) const {
    return std::ranges::any_of(interfaces_, [&](const platform::NetworkInterface& interface) {
        return std::ranges::any_of(interface.addresses, [&](const platform::InterfaceAddress& own) {
            return remote.is_in(own.address, own.prefix_bits);
        });
    });
}

net::Task<Result<>> MulticastSocket::send(MulticastTarget target, std::string payload) {
    if (target.group.address.is_v6() != target.interface_address.is_v6())
        co_return fail("send_multicast_msg called with conflicting parameters", ErrorKind::invalid_input);
    const auto sent = co_await socket_.send(payload, target.group, target.interface_index);
    co_return with_context(sent, "error sending");
}

net::Task<> MulticastSocket::send_to_all(std::function<std::string(const MulticastTarget&)> payload_for) {
    for (const MulticastTarget& target : targets()) {
        const std::string payload = payload_for(target);
        const auto sent = co_await send(target, payload);
        const auto fields = fmt::format("opts={} via {} payload={}", target.group.text(),
                                        target.interface_address.text(), payload);
        if (sent) {
            platform::log_trace(log_target, "sent size={} {}", payload.size(), fields);
        } else {
            platform::log_debug(log_target, "{} {}", sent.error().message(), fields);
        }
    }
}

}  // namespace qv::sockets
