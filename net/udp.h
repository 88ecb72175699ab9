// UDP sockets, for unicast and multicast.
//
//     QV_CO_TRY(auto socket, UdpSocket::bind(Endpoint{IpAddress::any_v6(), 6881}, {.dual_stack = true}));
//     std::array<std::uint8_t, 1500> buffer;
//     QV_CO_TRY(const auto datagram, co_await socket.receive(buffer));
//     QV_CO_TRY(co_await socket.send("pong", datagram.from));
//
// Any number of tasks may send and receive on one socket at the same time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "base/address.h"
#include "base/bytes.h"
#include "base/result.h"
#include "net/socket.h"
#include "net/task.h"
#include "platform/descriptor.h"

namespace qv::net {

class UdpSocket {
public:
    // Port 0 lets the system choose one: local() reports which.
    static Result<UdpSocket> bind(Endpoint at, const BindOptions& options = {});

    struct Datagram {
        std::size_t size = 0;  // what did not fit into the buffer is lost
        Endpoint from;         // IPv4 senders have IPv4 addresses, also on a dual-stack socket
    };
    // A failure concerns one datagram; the next may be received all the same.
    Task<Result<Datagram>> receive(std::span<std::uint8_t> buffer);

    // Sends one datagram. `interface` is the index of the network interface to leave through, for groups
    // above all; 0 leaves it to the routes.
    Task<Result<>> send(ByteView data, Endpoint to, unsigned interface = 0);

    // From now on also receives what is sent to the group on the interface of that index; 0 leaves the choice
    // to the system.
    Result<> join_group(const IpAddress& group, unsigned interface);

    // The time to live (IPv6: hop limit) of what is sent to groups; the system's default is 1.
    Result<> set_multicast_hops(int hops);
    // SO_RCVBUF. The system caps it silently at net.core.rmem_max.
    Result<> set_receive_buffer_size(int bytes);

    const Endpoint& local() const { return local_; }

private:
    UdpSocket(platform::Descriptor socket, Endpoint local) : socket_(std::move(socket)), local_(local) {}
    Result<> set_ip_option(int v4_option, int v6_option, int value);

    platform::Descriptor socket_;
    Endpoint local_;
};

// The address from which this machine would reach another one. Sends nothing. Fails without a route.
Result<IpAddress> source_address_toward(const IpAddress& there);

}  // namespace qv::net
