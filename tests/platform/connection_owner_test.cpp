#include "platform/connection_owner.h"

#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>

#include <cstddef>
#include <optional>

#include "tests/net/raw_peer.h"
#include "tests/support/another_user.h"

namespace qv::platform {
namespace {

// As in a sandbox, or with a kernel that lacks the module.
void refuse_netlink_to_this_thread() {
    sock_filter rules[] = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_socket, 0, 3),
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args[0])),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, AF_NETLINK, 0, 1),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EPROTONOSUPPORT),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
    };
    const sock_fprog program{.len = std::size(rules), .filter = rules};
    ASSERT_EQ(::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
    ASSERT_EQ(::prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program), 0);
    ASSERT_LT(::socket(AF_NETLINK, SOCK_RAW, 0), 0);
}

void expect_to_know_own_clients() {
    const net::RawServer far_end([](net::RawPeer& peer, int) { peer.read_to_end(); });
    const Endpoint server{IpAddress::loopback_v4(), far_end.port()};
    const auto endpoint_of = [](const net::RawPeer& client) {
        sockaddr_in address{};
        socklen_t size = sizeof address;
        ::getsockname(client.descriptor(), reinterpret_cast<sockaddr*>(&address), &size);
        return Endpoint{IpAddress::loopback_v4(), ntohs(address.sin_port)};
    };

    std::optional ours(net::RawPeer::connect(server.port));
    const Endpoint client = endpoint_of(*ours);
    EXPECT_TRUE(is_own_client(client, server));
    ours.reset();
    EXPECT_FALSE(is_own_client(client, server));

    if (::geteuid() != 0) return;
    std::optional<net::RawPeer> theirs;
    test::as_another_user([&] { theirs = net::RawPeer::connect(server.port); });
    EXPECT_FALSE(is_own_client(endpoint_of(*theirs), server));
}

TEST(ConnectionOwner, IsKnownWhileTheClientIsThere) { expect_to_know_own_clients(); }

TEST(ConnectionOwner, IsKnownWithoutTheKernelsAnswer) {
    std::thread([] {
        refuse_netlink_to_this_thread();
        expect_to_know_own_clients();
    }).join();
}

}  // namespace
}  // namespace qv::platform
