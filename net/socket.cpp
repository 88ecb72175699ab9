#include "net/socket.h"

#include <netinet/in.h>

#include <cerrno>
#include <cstring>

#include "net/readiness.h"

namespace qv::net {

SocketAddress::SocketAddress(const Endpoint& endpoint) {
    const auto bytes = endpoint.address.bytes();
    if (endpoint.address.is_v4()) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(endpoint.port);
        std::memcpy(&address.sin_addr, bytes.data(), bytes.size());
        std::memcpy(&storage_, &address, size = sizeof address);
    } else {
        sockaddr_in6 address{};
        address.sin6_family = AF_INET6;
        address.sin6_port = htons(endpoint.port);
        address.sin6_scope_id = endpoint.scope;
        std::memcpy(&address.sin6_addr, bytes.data(), bytes.size());
        std::memcpy(&storage_, &address, size = sizeof address);
    }
}

Endpoint SocketAddress::endpoint() const {
    if (storage_.ss_family == AF_INET6) {
        sockaddr_in6 address;
        std::memcpy(&address, &storage_, sizeof address);
        std::array<std::uint8_t, 16> bytes;
        std::memcpy(bytes.data(), &address.sin6_addr, bytes.size());
        return {IpAddress(bytes).unmapped(), ntohs(address.sin6_port), address.sin6_scope_id};
    }
    sockaddr_in address;
    std::memcpy(&address, &storage_, sizeof address);
    std::array<std::uint8_t, 4> bytes;
    std::memcpy(bytes.data(), &address.sin_addr, bytes.size());
    return {IpAddress(bytes), ntohs(address.sin_port)};
}

Result<platform::Descriptor> open_socket(const IpAddress& family_of, int type) {
    platform::Descriptor socket(
        ::socket(family_of.is_v6() ? AF_INET6 : AF_INET, type | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!socket) return fail_system(errno);
    expect_events(socket.get());
    return socket;
}

static Result<platform::Descriptor> bind_once(const Endpoint& at, int type, const BindOptions& options) {
    QV_TRY(auto socket, with_context(open_socket(at.address, type), "error creating socket"));
    if (at.address.is_v6())
        QV_TRY(
            with_context(set_option(socket.get(), IPPROTO_IPV6, IPV6_V6ONLY, !options.dual_stack),
                         options.dual_stack ? "error setting only_v6=false" : "error setting only_v6=true"));
    if (options.reuse_address || type == SOCK_STREAM)
        QV_TRY(with_context(set_option(socket.get(), SOL_SOCKET, SO_REUSEADDR, 1),
                            "error setting SO_REUSEADDR"));
    if (options.reuse_port)
        QV_TRY(with_context(set_option(socket.get(), SOL_SOCKET, SO_REUSEPORT, 1),
                            "error setting SO_REUSEPORT"));
    if (!options.device.empty()) QV_TRY(bind_to_device(socket.get(), options.device));
    const SocketAddress address(at);
    if (::bind(socket.get(), address.get(), address.size) != 0)
        return fail(Error::from_system(errno).with_context("error binding"));
    return socket;
}

Result<platform::Descriptor> bound_socket(const Endpoint& at, int type, const BindOptions& options) {
    auto socket = bind_once(at, type, options);
    if (socket || !options.dual_stack || at.address != IpAddress::any_v6()) return socket;
    const int code = socket.error().system_code();
    const bool no_ipv6 = code == EAFNOSUPPORT || code == EADDRNOTAVAIL;
    return no_ipv6 ? bind_once({IpAddress::any_v4(), at.port}, type, options) : std::move(socket);
}

Result<> bind_to_device(int socket, const std::string& device) {
    if (::setsockopt(socket, SOL_SOCKET, SO_BINDTODEVICE, device.c_str(),
                     static_cast<socklen_t>(device.size() + 1)) != 0)
        return fail(Error::from_system(errno).with_context("error setting bind device"));
    return {};
}

Result<> set_option(int socket, int level, int option, int value) {
    if (::setsockopt(socket, level, option, &value, sizeof value) != 0) return fail_system(errno);
    return {};
}

Result<Endpoint> local_endpoint(int socket) {
    SocketAddress address;
    if (::getsockname(socket, address.get(), &address.size) != 0) return fail_system(errno);
    return address.endpoint();
}

}  // namespace qv::net
