// A session that keeps to one interface, as to a VPN's, on a machine whose default route is another.
#include <gmock/gmock.h>

#include "engine/dualstack_sockets/bind_device.h"
#include "net/tcp.h"
#include "net/udp.h"
#include "tests/support/engine_session.h"
#include "tests/support/network_namespace.h"
#include "tests/support/results.h"

namespace qv::engine {
namespace {

using namespace std::chrono_literals;

TEST(BindDevice, NothingPassesAnotherInterface) {
    RUN_IN_OWN_NETWORK();
    const test::NetworkHost tunnel;
    const test::NetworkHost outside;
    test::connect_to(tunnel, {"v0", "192.168.77.1/24"}, {"v1", "192.168.77.2/24"});
    test::connect_to(outside, {"w0", "192.168.88.1/24"}, {"w1", "192.168.88.2/24"});
    test::configure_network("ip route add default via 192.168.88.2");
    net::start_net_runtime();

    // One port takes every protocol, since local discovery has no choice.
    const Endpoint spy{{192, 168, 88, 2}, 6771};
    auto tcp_spy = outside.run([&] { return net::TcpListener::bind(spy).value(); });
    auto udp_spy = outside.run([&] {
        auto socket = net::UdpSocket::bind({IpAddress::any_v4(), spy.port}).value();
        socket.join_group({239, 192, 152, 143}, sockets::resolve_bind_device("w1")->index).value();
        return socket;
    });
    auto inner_peer = tunnel.run([] { return net::TcpListener::bind({{192, 168, 77, 2}}).value(); });

    const test::TemporaryFolder folder;
    const auto session = test::start_session(
        folder.path(),
        {.listen = ListenSettings{.mode = ListenMode::tcp_and_utp},
         .bind_device_name = "v0",
         .dht = DhtSettings{.bootstrap_addresses = {{spy.text()}}, .persistence = std::nullopt}});
    const test::TestTorrent torrent({.trackers = {"http://" + spy.text(), "udp://" + spy.text()}});
    test::add_torrent(*session, torrent.torrent_bytes, {.initial_peers = {spy, inner_peer.local()}});
    const net::AbortOnDrop download(net::spawn(session->add_torrent("http://" + spy.text() + "/a.torrent")));
    ASSERT_OK(net::block_on(net::with_timeout(30s, inner_peer.accept())));

    Bytes buffer(1500);
    EXPECT_FALSE(
        net::block_on(net::with_timeout(1500ms, udp_spy.receive(buffer))));  // uTP is held back for 1 s
    EXPECT_FALSE(net::block_on(net::with_timeout(10ms, tcp_spy.accept())));
    EXPECT_THROW(outside.configure(
                     fmt::format("bash -c ': >/dev/tcp/192.168.88.1/{}'", session->listen_address()->port)),
                 std::runtime_error);
}

}  // namespace
}  // namespace qv::engine
