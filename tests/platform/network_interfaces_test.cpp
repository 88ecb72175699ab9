#include "platform/network_interfaces.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/support/second_process.h"

namespace qv::platform {
namespace {

// Runs in a network of its own, which `unshare` makes and which goes with the process: a cable with a route
// to everywhere, a tunnel, and a card that is down.
TEST(NetworkInterfaces, TellCablesFromTunnels) {
    if (test::played_part().empty()) {
        const std::string make_network = R"(export PATH=/usr/sbin:/sbin:$PATH
            ip link set lo up
            ip link add uplink0 type veth peer name far0
            ip link set far0 up; ip link set uplink0 up
            ip addr add 10.1.2.3/20 dev uplink0; ip addr add fd00::5/64 dev uplink0 nodad
            ip route add default via 10.1.0.1 dev uplink0 metric 300
            ip route add default via 10.1.0.2 dev uplink0 metric 100
            ip tuntap add vpn0 mode tun; ip addr add 10.8.0.2/24 dev vpn0
            ip tuntap add vpn1 mode tap
            ip link add down0 type veth peer name far1
            exec "$0" --gtest_filter=NetworkInterfaces.TellCables*)";
        const auto finished = run_program({.program = "/usr/bin/unshare",
                                           .arguments = {"--map-root-user", "--net", "--", "/bin/sh", "-ec",
                                                         make_network, program_path().value()},
                                           .environment = {{"QV_TEST_PART", "network"}}});
        if (finished->output.empty()) GTEST_SKIP() << "no network could be made: " << finished->errors;
        EXPECT_EQ(finished->exit_code, 0) << finished->output;
        return;
    }
    const auto all = network_interfaces().value();
    const auto named = [&](const char* name) {
        return *std::ranges::find(all, name, &NetworkInterface::name);
    };
    EXPECT_EQ(all.at(0).name, "lo");
    EXPECT_EQ(all.at(0).type, InterfaceType::loopback);
    EXPECT_EQ(all.at(0).addresses.at(0).address, IpAddress::loopback_v4());

    const auto uplink = named("uplink0");
    EXPECT_EQ(uplink.type, InterfaceType::card);
    EXPECT_TRUE(uplink.up);
    EXPECT_EQ(uplink.addresses.at(0).address, IpAddress(10, 1, 2, 3));
    EXPECT_EQ(uplink.addresses.at(0).prefix_bits, 20U);
    EXPECT_EQ(uplink.addresses.at(1).address, IpAddress::parse("fd00::5"));
    EXPECT_EQ(uplink.addresses.at(1).prefix_bits, 64U);
    EXPECT_EQ(uplink.gateway, IpAddress(10, 1, 0, 2));
    EXPECT_EQ(uplink.metric, 100U);

    EXPECT_EQ(named("vpn0").type, InterfaceType::tunnel);
    EXPECT_EQ(named("vpn0").gateway, std::nullopt);
    EXPECT_EQ(named("vpn0").addresses.at(0).address, IpAddress(10, 8, 0, 2));
    EXPECT_EQ(named("vpn1").type, InterfaceType::tunnel);
    EXPECT_EQ(named("down0").type, InterfaceType::card);
    EXPECT_FALSE(named("down0").up);
}

}  // namespace
}  // namespace qv::platform
