#include "net/udp.h"

#include <netinet/in.h>

#include <array>
#include <cerrno>
#include <cstring>
#include <optional>

#include "net/readiness.h"
#include "net/timer.h"

namespace qv::net {

namespace {

// Names the interface for one datagram, whatever other tasks send through the same socket.
class InterfaceChoice {
public:
    InterfaceChoice(msghdr& message, const IpAddress& to, unsigned interface) {
        if (interface == 0) return;
        message.msg_control = space_.data();
        if (to.is_v4()) {
            in_pktinfo choice{};
            choice.ipi_ifindex = static_cast<int>(interface);
            add(message, IPPROTO_IP, IP_PKTINFO, choice);
        } else {
            in6_pktinfo choice{};
            choice.ipi6_ifindex = interface;
            add(message, IPPROTO_IPV6, IPV6_PKTINFO, choice);
        }
    }

private:
    template <class Choice>
    void add(msghdr& message, int level, int type, const Choice& choice) {
        message.msg_controllen = CMSG_SPACE(sizeof choice);
        cmsghdr* header = CMSG_FIRSTHDR(&message);
        header->cmsg_level = level;
        header->cmsg_type = type;
        header->cmsg_len = CMSG_LEN(sizeof choice);
        std::memcpy(CMSG_DATA(header), &choice, sizeof choice);
    }

    alignas(cmsghdr) std::array<std::uint8_t, CMSG_SPACE(sizeof(in6_pktinfo))> space_{};
};

msghdr message_of(SocketAddress& address, iovec& content) {
    msghdr message{};
    message.msg_name = address.get();
    message.msg_namelen = address.size;
    message.msg_iov = &content;
    message.msg_iovlen = 1;
    return message;
}

// One attempt, which does not wait. Nothing, with errno set, when it fails.
std::optional<UdpSocket::Datagram> try_receive(int socket, std::span<std::uint8_t> buffer) {
    SocketAddress from;
    iovec content{buffer.data(), buffer.size()};
    msghdr message = message_of(from, content);
    const ssize_t count = ::recvmsg(socket, &message, 0);
    if (count < 0) return std::nullopt;
    return UdpSocket::Datagram(static_cast<std::size_t>(count), from.endpoint());
}

}  // namespace

Result<UdpSocket> UdpSocket::bind(Endpoint at, const BindOptions& options) {
    QV_TRY(auto socket, bound_socket(at, SOCK_DGRAM, options));
    QV_TRY(const Endpoint local, local_endpoint(socket.get()));
    return UdpSocket(std::move(socket), local);
}

Task<Result<UdpSocket::Datagram>> UdpSocket::receive(std::span<std::uint8_t> buffer) {
    if (!detail::spend_budget()) co_await yield_now();
    for (;;) {
        const Readiness readiness = reading(socket_.get());
        if (const auto datagram = try_receive(socket_.get(), buffer)) co_return *datagram;
        if (errno == EINTR) continue;
        if (errno != EAGAIN) co_return fail_system(errno);
        co_await readiness.changed();
    }
}

Task<Result<>> UdpSocket::send(ByteView data, Endpoint to, unsigned interface) {
    if (!detail::spend_budget()) co_await yield_now();
    if (local_.address.is_v6()) to.address = to.address.as_mapped();
    SocketAddress address(to);
    iovec content{const_cast<std::uint8_t*>(data.data()), data.size()};
    msghdr message = message_of(address, content);
    const InterfaceChoice choice(message, to.address.unmapped(), interface);
    for (;;) {
        const Readiness readiness = writing(socket_.get());
        if (::sendmsg(socket_.get(), &message, MSG_NOSIGNAL) >= 0) co_return Result<>();
        if (errno == EINTR) continue;
        if (errno != EAGAIN) co_return fail_system(errno);
        co_await readiness.changed();
    }
}

Result<> UdpSocket::join_group(const IpAddress& group, unsigned interface) {
    // RFC 3678's protocol-independent form takes a group of either version on a socket of either version.
    group_req request{};
    request.gr_interface = interface;
    const SocketAddress address(Endpoint{group});
    std::memcpy(&request.gr_group, address.get(), address.size);
    const int level = group.is_v6() ? IPPROTO_IPV6 : IPPROTO_IP;
    if (::setsockopt(socket_.get(), level, MCAST_JOIN_GROUP, &request, sizeof request) != 0)
        return fail_system(errno);
    return {};
}

// An IPv6 socket may carry IPv4 as well, so it gets both options.
Result<> UdpSocket::set_ip_option(int v4_option, int v6_option, int value) {
    if (local_.address.is_v6()) QV_TRY(set_option(socket_.get(), IPPROTO_IPV6, v6_option, value));
    return set_option(socket_.get(), IPPROTO_IP, v4_option, value);
}

Result<> UdpSocket::set_multicast_hops(int hops) {
    return set_ip_option(IP_MULTICAST_TTL, IPV6_MULTICAST_HOPS, hops);
}

Result<> UdpSocket::set_receive_buffer_size(int bytes) {
    return set_option(socket_.get(), SOL_SOCKET, SO_RCVBUF, bytes);
}

Result<IpAddress> source_address_toward(const IpAddress& there) {
    QV_TRY(auto socket, open_socket(there, SOCK_DGRAM));
    const SocketAddress address(Endpoint{there, 53});
    if (::connect(socket.get(), address.get(), address.size) != 0) return fail_system(errno);
    QV_TRY(const Endpoint local, local_endpoint(socket.get()));
    return local.address;
}

}  // namespace qv::net
