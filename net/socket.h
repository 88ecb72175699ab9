// What TCP and UDP have in common. Users of tcp.h and udp.h need only BindOptions:
//
//     QV_TRY(auto listener, TcpListener::bind({IpAddress::any_v6(), 42800}, {.dual_stack = true}));
//
// The rest opens sockets the way this program wants them, for those two.
#pragma once

#include <sys/socket.h>

#include <string>

#include "base/address.h"
#include "base/result.h"
#include "platform/descriptor.h"

namespace qv::net {

struct BindOptions {
    // Together with the address [::]: IPv4 as well, and IPv4 alone where the machine has no IPv6.
    bool dual_stack = false;
    // SO_REUSEADDR: share the port with others who ask for the same. TCP listeners always have it: it lets
    // them come back to a port that was in use a moment ago.
    bool reuse_address = false;
    // SO_REUSEPORT: share the port also with programs that ask for this alone, as mDNS responders do.
    bool reuse_port = false;
    // "eth0": keep to this interface (SO_BINDTODEVICE), for what is sent and what is received.
    std::string device;
};

// An Endpoint as a sockaddr, and back.
class SocketAddress {
public:
    SocketAddress() = default;  // to be filled by the system
    explicit SocketAddress(const Endpoint& endpoint);

    // IPv4 addresses that an IPv6 socket reports come back as what they are.
    Endpoint endpoint() const;

    sockaddr* get() { return reinterpret_cast<sockaddr*>(&storage_); }
    const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&storage_); }
    socklen_t size = sizeof(sockaddr_storage);

private:
    sockaddr_storage storage_{};
};

// A new socket that never blocks and that no child process inherits. `type` is SOCK_STREAM or SOCK_DGRAM.
Result<platform::Descriptor> open_socket(const IpAddress& family_of, int type);

// The same, bound to an address of this machine.
Result<platform::Descriptor> bound_socket(const Endpoint& at, int type, const BindOptions& options);

Result<> bind_to_device(int socket, const std::string& device);
Result<> set_option(int socket, int level, int option, int value);
Result<Endpoint> local_endpoint(int socket);

}  // namespace qv::net
