#include "engine/dualstack_sockets/sockets.h"

#include <gmock/gmock.h>

#include "engine/dualstack_sockets/multicast.h"
#include "net/runtime.h"
#include "tests/support/network_namespace.h"
#include "tests/support/results.h"

namespace qv::sockets {
namespace {

using namespace std::chrono_literals;
using test::failure_of;
using testing::UnorderedElementsAre;

Endpoint at(std::string_view text) { return Endpoint::parse(text).value(); }

const MulticastGroups groups{at("239.192.152.143:6771"), at("[ff02::c]:6771"), at("[ff15::efc0:988f]:6771")};

std::vector<std::string> described(const std::vector<MulticastTarget>& targets) {
    std::vector<std::string> texts;
    for (const auto& target : targets)
        texts.push_back(target.group.address.text() + " via " + target.interface_address.text());
    return texts;
}

TEST(Sockets, OneSocketServesBothFamiliesOnlyWhenAsked) {
    RUN_IN_OWN_NETWORK();
    const auto v6_only = bind_dualstack_tcp_listener(at("[::]:7000"), {});
    ASSERT_OK(v6_only);
    EXPECT_FALSE(net::block_on(net::TcpStream::connect(at("127.0.0.1:7000"))));
    const auto both = bind_dualstack_tcp_listener(at("[::]:7001"), {.request_dualstack = true});
    ASSERT_OK(both);
    EXPECT_OK(net::block_on(net::TcpStream::connect(at("127.0.0.1:7001"))));
}

TEST(Sockets, ABindDeviceIsTheOnlyWayOut) {
    RUN_IN_OWN_NETWORK();
    const test::NetworkHost far;
    test::connect_to(far, {"v0", "169.254.1.1/16"}, {"v1", "169.254.1.2/16"});
    EXPECT_EQ(failure_of(resolve_bind_device("vpn")), "invalid bind device: No such device (os error 19)");
    EXPECT_EQ(failure_of(resolve_bind_device({"v0\0", 3})), "invalid bind device");
    const BindDevice device = resolve_bind_device("v0").value();
    EXPECT_EQ(bind_device_ipv4_address(device), std::nullopt);
    test::configure_network("ip addr add 10.1.0.1/24 dev v0");
    EXPECT_EQ(bind_device_ipv4_address(device), IpAddress(10, 1, 0, 1));

    auto socket =
        bind_dualstack_udp_socket(at("[::]:0"), {.device = device, .request_dualstack = true}).value();
    EXPECT_OK(net::block_on(socket.send("x", at("10.1.0.2:9"))));
    EXPECT_FALSE(net::block_on(socket.send("x", at("[::1]:9"))));
}

TEST(Multicast, ReachesEachLocalNetworkOnceAndNoPublicOne) {
    RUN_IN_OWN_NETWORK();
    const test::NetworkHost far;
    test::connect_to(far, {"v0", "192.168.7.1/24"}, {"v1", "192.168.7.2/24"});
    test::configure_network(R"(ip -6 addr flush dev v0; ip addr add 203.0.113.1/24 dev v0
        for address in fd00::1 fd00::2 fe80::1 2001:db8::1; do ip addr add $address/64 dev v0 nodad; done)");
    const BindDevice device = resolve_bind_device("v0").value();
    auto socket = MulticastSocket::create(at("[::]:6771"), groups, device).value();
    EXPECT_THAT(described(socket.targets()),
                UnorderedElementsAre("239.192.152.143 via 192.168.7.1", "ff02::c via fe80::1",
                                     testing::StartsWith("ff15::efc0:988f via fd00::")));
    EXPECT_THAT(described(socket.targets_for_reply(at("192.168.7.2:1"))),
                UnorderedElementsAre("239.192.152.143 via 192.168.7.1"));
    EXPECT_EQ(socket.targets_for_reply({at("[fe80::9]:1").address, 1, device.index}).size(), 1U);
    for (const auto* stranger : {"192.168.8.2:1", "[fe80::9%1]:1", "[2001:db8::9]:1", "[fd01::9]:1"})
        EXPECT_THAT(socket.targets_for_reply(at(stranger)), testing::IsEmpty()) << stranger;

    auto listener =
        far.run([] { return MulticastSocket::create(at("0.0.0.0:6771"), groups, std::nullopt).value(); });
    net::block_on(socket.send_to_all([](const MulticastTarget& target) { return target.group.text(); }));
    Bytes buffer(100);
    const auto datagram = net::block_on(net::with_timeout(30s, listener.receive(buffer))).value();
    EXPECT_EQ(ByteView(buffer).text().substr(0, datagram.size), groups.v4.text());
    EXPECT_EQ(datagram.from, at("192.168.7.1:6771"));

    test::configure_network("ip addr flush dev v0; ip addr add 203.0.113.1/24 dev v0");
    EXPECT_EQ(failure_of(MulticastSocket::create(at("[::]:6771"), groups, device)),
              "did not join any multicast groups");
    EXPECT_EQ(
        failure_of(MulticastSocket::create(at("[::]:6771"), {groups.v4, {}, *groups.link_local}, device)),
        "provided site-local address is not site-local");
}

}  // namespace
}  // namespace qv::sockets
