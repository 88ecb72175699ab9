// A UDP socket that listens to, and sends to, its groups on every local network of the machine.
//
//     QV_TRY(auto socket, MulticastSocket::create({IpAddress::any_v6(), 6771}, groups, device));
//     co_await socket.send_to_all([](const MulticastTarget& target) { return hello(target.group); });
//     QV_CO_TRY(const auto datagram, co_await socket.receive(buffer));
//
// Local means private IPv4 (RFC 1918, loopback), and link-local or unique-local IPv6: nothing is sent from a
// public address. Interfaces are listed once, at creation. Any number of tasks may share a socket.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "engine/dualstack_sockets/bind_device.h"
#include "net/udp.h"
#include "platform/network_interfaces.h"

namespace qv::sockets {

struct MulticastGroups {
    Endpoint v4;
    std::optional<Endpoint> link_local;  // in ffx2::/16
    Endpoint site_local;                 // in ffx5::/16
};

// A group, and the interface through which a message to it leaves.
struct MulticastTarget {
    Endpoint group;
    unsigned interface_index = 0;
    IpAddress interface_address;

    bool operator==(const MulticastTarget&) const = default;
};

class MulticastSocket {
public:
    // Shares its port with other programs. Fails when not a single group could be joined.
    static Result<MulticastSocket> create(const Endpoint& address, const MulticastGroups& groups,
                                          const std::optional<BindDevice>& device);

    // Where one message must go to reach every local network once.
    std::vector<MulticastTarget> targets() const;
    // Where the answer to a message from `remote` goes: the groups on the networks it shares with us.
    std::vector<MulticastTarget> targets_for_reply(const Endpoint& remote) const;

    // Whether the address lies on one of the networks. Anybody can send to the port, not only to the groups.
    bool is_on_link(const IpAddress& remote) const;

    net::Task<Result<>> send(MulticastTarget target, std::string payload);
    // Sends to each of targets() what `payload_for` returns for it. Failures are only logged.
    net::Task<> send_to_all(std::function<std::string(const MulticastTarget&)> payload_for);

    net::Task<Result<net::UdpSocket::Datagram>> receive(std::span<std::uint8_t> buffer) {
        return socket_.receive(buffer);
    }
    const Endpoint& local() const { return socket_.local(); }

private:
    MulticastSocket(net::UdpSocket socket, const MulticastGroups& groups,
                    std::vector<platform::NetworkInterface> interfaces)
        : socket_(std::move(socket)), groups_(groups), interfaces_(std::move(interfaces)) {}

    bool is_v6() const { return local().address.is_v6(); }
    bool join(const IpAddress& group, unsigned interface_index);
    bool join_groups_on(const platform::NetworkInterface& interface);
    std::optional<Endpoint> link_local_group_on(unsigned interface_index) const;
    std::optional<Endpoint> group_for(const IpAddress& own, unsigned interface_index) const;
    std::optional<Endpoint> reply_group_for(const Endpoint& remote, const platform::InterfaceAddress& own,
                                            unsigned interface_index) const;

    net::UdpSocket socket_;
    MulticastGroups groups_;
    std::vector<platform::NetworkInterface> interfaces_;
};

}  // namespace qv::sockets
