// The engine's listening and datagram sockets: one socket for IPv4 and IPv6, kept to the bind device.
//
//     QV_TRY(auto socket, bind_dualstack_udp_socket({IpAddress::any_v6(), port},
//                                                   {.device = device, .request_dualstack = true}));
//
// They are the sockets of net/, which take and report IPv4 peers by their IPv4 addresses, never by mapped
// ones, and fall back to IPv4 alone on a machine without IPv6. Failures name the step: "error binding: …".
#pragma once

#include <optional>

#include "engine/dualstack_sockets/bind_device.h"
#include "net/tcp.h"
#include "net/udp.h"

namespace qv::sockets {

struct BindOptions {
    std::optional<BindDevice> device;
    bool request_dualstack = false;  // has an effect on the address [::] only
    bool reuse_address = false;      // for UDP; TCP listeners always have it
};

Result<net::TcpListener> bind_dualstack_tcp_listener(const Endpoint& address, const BindOptions& options);
Result<net::UdpSocket> bind_dualstack_udp_socket(const Endpoint& address, const BindOptions& options);

}  // namespace qv::sockets
