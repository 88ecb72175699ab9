#include "src/dlna/router/port_mapping.h"

#include <gtest/gtest.h>

#include <array>

#include "net/runtime.h"
#include "net/udp.h"
#include "src/cast/discovery/local_networks.h"
#include "tests/support/eventually.h"
#include "tests/support/network_namespace.h"
#include "tests/support/results.h"
#include "tests/support/stand_in_service.h"

namespace qv::dlna {
namespace {

// Answers the first search, from one address a hundred times, and only then from that of `location`.
net::Task<Result<>> flood_then_answer(net::UdpSocket searches, std::string location) {
    const Endpoint liar_address{{127, 0, 0, 2}};
    const Endpoint router_address{{127, 0, 0, 1}};
    QV_CO_TRY(auto liar, net::UdpSocket::bind(liar_address));
    QV_CO_TRY(auto router, net::UdpSocket::bind(router_address));
    std::array<std::uint8_t, 512> buffer{};
    QV_CO_TRY(const auto search, co_await searches.receive(buffer));
    const Endpoint player{router_address.address, search.from.port};
    for (int i = 0; i < 100; ++i) {
        const std::string lie = fmt::format("HTTP/1.1 200 OK\r\nLOCATION: http://11.0.0.1/{}\r\n\r\n", i);
        QV_CO_TRY(co_await liar.send(lie, player));
    }
    const std::string answer = fmt::format("HTTP/1.1 200 OK\r\nLOCATION: {}\r\n\r\n", location);
    co_return co_await router.send(answer, player);
}

TEST(PortMapping, ARouterIsHeardThroughAFloodAndItsRefusalIsTheDetail) {
    RUN_IN_OWN_NETWORK();
    test::configure_network(
        "ip link add v0 type veth peer name v1; ip addr add 192.168.77.1/24 dev v0;"
        "ip link set v0 up; ip link set v1 up");
    test::StandInService router;
    router.answer("/d", test::http_answer(200, R"(<root><device><serviceList><service>
        <serviceType>urn:schemas-upnp-org:service:WANPPPConnection:1</serviceType><controlURL>/c</controlURL>
        </service></serviceList></device></root>)"));
    router.answer("/c", test::http_answer(
                            500, "<e><errorCode>606</errorCode><errorDescription>No</errorDescription></e>"));
    ASSERT_TRUE(test::eventually([] { return !cast::local_networks().empty(); }));  // it comes up by and by
    auto searches = net::UdpSocket::bind({IpAddress::any_v4(), 1900}).value();
    ASSERT_OK(searches.join_group({239, 255, 255, 250}, cast::local_networks().at(0).interface));
    const net::AbortOnDrop answering(net::spawn(flood_then_answer(std::move(searches), router.url("/d"))));

    const PortMapping mapping = net::block_on(query_port_mapping(DeviceClient(true), 6881));
    EXPECT_EQ(mapping.state, "no_router");
    EXPECT_EQ(mapping.detail, "HTTP 500, UPnP 606 No");
}

}  // namespace
}  // namespace qv::dlna
