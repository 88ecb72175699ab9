#include "src/torrent/session/route.h"

#include <gtest/gtest.h>

#include "tests/support/results.h"

namespace qv::torrent {
namespace {

using platform::InterfaceType;

TEST(Route, DirectGoesAroundTunnelsAndNamesMustBeUsable) {
    const auto at = [](const char* text) {
        return std::vector{platform::InterfaceAddress{*IpAddress::parse(text)}};
    };
    const IpAddress gateway(10, 0, 0, 254);
    const std::vector<platform::NetworkInterface> interfaces{
        {"lo", 1, InterfaceType::loopback, true, at("127.0.0.1")},
        {"wg0", 2, InterfaceType::tunnel, true, at("10.8.0.2"), gateway, 0},
        {"wlan0", 3, InterfaceType::card, true, at("10.0.0.3"), gateway, 600},
        {"eth0", 4, InterfaceType::card, true, at("10.0.0.4"), gateway, 100},
        {"six", 5, InterfaceType::card, true, at("fd00::5"), gateway, 1},
        {"down", 6, InterfaceType::card, false, at("10.0.0.6"), gateway, 1},
        {"local", 7, InterfaceType::card, true, at("169.254.0.7"), gateway, 1},
        {"bridge", 8, InterfaceType::card, true, at("172.17.0.1")},
    };
    const auto adapters = net::usable_adapters(interfaces);
    EXPECT_EQ(resolve_route_interface(DirectRoute(), adapters).value(), "eth0");
    EXPECT_EQ(resolve_route_interface(InterfaceRoute{"wg0"}, adapters).value(), "wg0");
    EXPECT_EQ(resolve_route_interface(AutoRoute(), {}).value(), std::nullopt);
    for (const std::string name : {"lo", "down", "local", "ETH0"}) {
        EXPECT_EQ(test::failure_of(resolve_route_interface(InterfaceRoute{name}, adapters)),
                  "route_missing:" + name);
    }
    const auto only_tunnel = std::span(adapters).first(1);
    EXPECT_EQ(test::failure_of(resolve_route_interface(DirectRoute(), only_tunnel)), "route_no_direct");
    EXPECT_EQ(write_json(describe_interfaces(only_tunnel, IpAddress(10, 8, 0, 2))),
              R"({"interfaces":[{"name":"wg0","label":"wg0","addr":"10.8.0.2","vpn":true}],)"
              R"("direct":null,"via":"wg0","via_vpn":true})");
    EXPECT_EQ(describe_interfaces(adapters, {}).find("interfaces")->array().size(), 4U);
}

}  // namespace
}  // namespace qv::torrent
