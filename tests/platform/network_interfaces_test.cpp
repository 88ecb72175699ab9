#include "platform/network_interfaces.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/support/network_namespace.h"

namespace qv::platform {
namespace {

const NetworkInterface& find_interface(const std::vector<NetworkInterface>& all, const std::string& name) {
    const auto found = std::ranges::find(all, name, &NetworkInterface::name);
    if (found == all.end()) throw std::runtime_error("no interface " + name);
    return *found;
}

// A cable with a route to everywhere, and a card that is down.
TEST(NetworkInterfaces, ReportAddressesGatewayAndState) {
    RUN_IN_OWN_NETWORK();
    const test::NetworkHost router;
    test::connect_to(router, {"uplink0", "10.1.2.3/20"}, {"far0", "10.1.0.2/20"});
    test::configure_network(R"(
        ip addr add fd00::5/64 dev uplink0 nodad
        ip route add default via 10.1.0.1 dev uplink0 metric 300
        ip route add default via 10.1.0.2 dev uplink0 metric 100
        ip link add down0 type veth peer name far1)");

    const auto all = network_interfaces().value();
    EXPECT_EQ(all.at(0).name, "lo");
    EXPECT_EQ(all.at(0).type, InterfaceType::loopback);
    EXPECT_EQ(all.at(0).addresses.at(0).address, IpAddress::loopback_v4());

    const auto uplink = find_interface(all, "uplink0");
    EXPECT_EQ(uplink.type, InterfaceType::card);
    EXPECT_TRUE(uplink.up);
    EXPECT_EQ(uplink.addresses.at(0).address, IpAddress(10, 1, 2, 3));
    EXPECT_EQ(uplink.addresses.at(0).prefix_bits, 20U);
    EXPECT_EQ(uplink.addresses.at(1).address, IpAddress::parse("fd00::5"));
    EXPECT_EQ(uplink.addresses.at(1).prefix_bits, 64U);
    EXPECT_EQ(uplink.gateway, IpAddress(10, 1, 0, 2));
    EXPECT_EQ(uplink.metric, 100U);

    EXPECT_EQ(find_interface(all, "down0").type, InterfaceType::card);
    EXPECT_FALSE(find_interface(all, "down0").up);
    EXPECT_EQ(find_interface(router.run(network_interfaces).value(), "far0").addresses.at(0).address,
              IpAddress(10, 1, 0, 2));
}

TEST(NetworkInterfaces, TellCablesFromTunnels) {
    RUN_IN_OWN_NETWORK();
    try {
        test::configure_network("ip tuntap add vpn0 mode tun; ip tuntap add vpn1 mode tap");
    } catch (const std::runtime_error& error) {
        GTEST_SKIP() << "this machine makes no tunnels: " << error.what();
    }
    test::configure_network("ip addr add 10.8.0.2/24 dev vpn0");

    const auto all = network_interfaces().value();
    EXPECT_EQ(find_interface(all, "vpn0").type, InterfaceType::tunnel);
    EXPECT_EQ(find_interface(all, "vpn0").gateway, std::nullopt);
    EXPECT_EQ(find_interface(all, "vpn0").addresses.at(0).address, IpAddress(10, 8, 0, 2));
    EXPECT_EQ(find_interface(all, "vpn1").type, InterfaceType::tunnel);
}

}  // namespace
}  // namespace qv::platform
