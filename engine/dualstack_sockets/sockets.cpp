#include "engine/dualstack_sockets/sockets.h"

#include "platform/log.h"

namespace qv::sockets {

namespace {

constexpr std::string_view log_target = "tavex::sockets";

template <class Socket>
Result<Socket> bind_dualstack_socket(std::string_view protocol, const Endpoint& address,
                                     const BindOptions& options) {
    const bool dualstack = options.request_dualstack && address.address == IpAddress::any_v6();
    if (options.request_dualstack && !dualstack) {
        platform::log_debug(log_target,
                            "ignored dualstack request as it only applies to [::] address addr={}",
                            address.text());
    }
    auto socket = Socket::bind(address, {.dual_stack = dualstack,
                                         .reuse_address = options.reuse_address,
                                         .device = options.device ? options.device->name : std::string()});
    if (!socket) {
        platform::log_trace(log_target, "{} addr={}", socket.error().message(), address.text());
        return socket;
    }
    platform::log_debug(log_target, "listening on {} addr={} requested_addr={} dualstack={}", protocol,
                        socket->local().text(), address.text(), dualstack && socket->local().address.is_v6());
    return socket;
}

}  // namespace

Result<net::TcpListener> bind_dualstack_tcp_listener(const Endpoint& address, const BindOptions& options) {
    return bind_dualstack_socket<net::TcpListener>("TCP", address, options);
}

Result<net::UdpSocket> bind_dualstack_udp_socket(const Endpoint& address, const BindOptions& options) {
    return bind_dualstack_socket<net::UdpSocket>("UDP", address, options);
}

}  // namespace qv::sockets
