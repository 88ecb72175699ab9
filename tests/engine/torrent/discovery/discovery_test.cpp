#include <gmock/gmock.h>

#include "engine/torrent/discovery/local_discovery.h"
#include "engine/torrent/discovery/lsd_message.h"
#include "engine/torrent/discovery/peer_source.h"
#include "engine/torrent/discovery/port_forwarding.h"
#include "net/http_server.h"
#include "tests/support/eventually.h"
#include "tests/support/network_namespace.h"

namespace qv::engine {
namespace {

using namespace std::literals;

const Id160 info_hash = *Id160::from_hex("00112233445566778899aabbccddeeff00112233");

TEST(LsdMessage, FollowsTheStandardsForm) {
    const LsdMessage message{6881, {info_hash}, "c"};
    EXPECT_EQ(message.encode(*Endpoint::parse("[ff15::efc0:988f%3]:6771")),
              "BT-SEARCH * HTTP/1.1\r\nHost: [ff15::efc0:988f]:6771\r\nPort: 6881\r\nInfohash: " +
                  info_hash.hex() + "\r\ncookie: c\r\n\r\n\r\n");
    const std::string hash_line = "INFOHASH:00112233445566778899AABBCCDDEEFF00112233\n";
    EXPECT_EQ(LsdMessage::parse("BT-SEARCH * HTTP/1.1\nport: 6881\nCookie: c\n" + hash_line), message);
    EXPECT_FALSE(LsdMessage::parse("BT-SEARCH * HTTP/1.1\nport: 65536\n" + hash_line));
    EXPECT_FALSE(LsdMessage::parse("M-SEARCH * HTTP/1.1\nport: 6881\n" + hash_line));
}

TEST(LocalDiscovery, ANewcomerAndAnOldHandFindEachOtherButNotThemselves) {
    RUN_IN_OWN_NETWORK();
    const test::NetworkHost far;
    test::connect_to(far, {"v0", "192.168.77.1/24"}, {"v1", "192.168.77.2/24"});
    net::start_net_runtime();
    const net::CancelToken token;
    const net::CancelGuard guard(token);
    const auto start = [&] { return LocalDiscovery::start(std::nullopt, token).value(); };

    net::Queue<Endpoint> found_here;
    net::Queue<Endpoint> found_there;
    const net::AbortOnDrop old_hand(
        net::spawn(LocalDiscovery::search(start(), info_hash, 1111, found_here.sender)));
    std::this_thread::sleep_for(200ms);  // so that its first announcement goes unheard
    const net::AbortOnDrop newcomer(
        net::spawn(LocalDiscovery::search(far.run(start), info_hash, 2222, found_there.sender)));

    EXPECT_EQ(net::block_on(net::with_timeout(30s, found_here.receiver.receive())).value()->port, 2222);
    EXPECT_EQ(net::block_on(net::with_timeout(30s, found_there.receiver.receive())).value()->port, 1111);
}

TEST(LocalDiscovery, IgnoresASenderBeyondTheLocalNetwork) {
    RUN_IN_OWN_NETWORK();
    const test::NetworkHost far;
    test::connect_to(far, {"v0", "192.168.77.1/24"}, {"v1", "192.168.77.2/24"});
    far.configure("ip addr add 203.0.113.5/32 dev v1");
    test::configure_network("ip route add default via 192.168.77.2");
    net::start_net_runtime();
    const net::CancelToken token;
    const net::CancelGuard guard(token);
    net::Queue<Endpoint> found;
    const net::AbortOnDrop search(net::spawn(LocalDiscovery::search(
        LocalDiscovery::start(std::nullopt, token).value(), info_hash, std::nullopt, found.sender)));

    const IpAddress stranger{203, 0, 113, 5};
    const IpAddress neighbour{192, 168, 77, 2};
    const auto announce_from = [&](const IpAddress& address) {
        auto socket = far.run([&] { return net::UdpSocket::bind({address}).value(); });
        const Endpoint us{{192, 168, 77, 1}, 6771};
        net::block_on(socket.send(LsdMessage{6881, {info_hash}}.encode(us), us)).value();
    };
    for (int heard = 0; heard < 2; ++heard) {
        std::optional<Endpoint> peer;
        ASSERT_TRUE(test::eventually([&] {
            announce_from(stranger);
            announce_from(neighbour);
            peer = found.receiver.try_receive();
            return peer.has_value();
        }));
        EXPECT_EQ(peer->address, neighbour);
    }
}

TEST(PeerSource, TakesOnlySoManyDifferentAddresses) {
    net::Queue<Endpoint> found;
    const auto invented = [](std::uint32_t number) {
        return Endpoint{{10, 0, 0, static_cast<std::uint8_t>(number)},
                        static_cast<std::uint16_t>(number >> 8)};
    };
    for (std::uint32_t number = 0; number < 100'000; ++number) found.sender.push(invented(number));
    found.sender.push(invented(7));
    found.sender = net::Queue<Endpoint>().sender;

    const auto take_all = [](PeerSource source) -> net::Task<std::vector<Endpoint>> {
        std::vector<Endpoint> taken;
        while (const auto address = co_await source.next()) taken.push_back(*address);
        co_return taken;
    };
    const auto taken = net::block_on(take_all(PeerSource(std::move(found.receiver))));
    EXPECT_LT(taken.size(), 70'000U);
    EXPECT_EQ(taken.back(), invented(7));
}

// An internet gateway device that answers searches and records the actions asked of it.
class Router {
public:
    // `location` is where it says that its description lies.
    explicit Router(const test::NetworkHost& host, std::string location = "http://192.168.77.2:5000/root.xml")
        : http_(host.run([] {
              return net::TcpListener::bind({{192, 168, 77, 2}, 5000}).value();
          }),
                [actions = actions_](net::IncomingRequest request) {
                    return answer(actions, std::move(request));
                }),
          ssdp_(net::spawn(answer_searches(host.run(open_ssdp_socket), std::move(location)))) {}

    std::vector<std::string> actions() const { return actions_->get(); }

private:
    using Actions = std::shared_ptr<platform::Locked<std::vector<std::string>>>;

    static net::UdpSocket open_ssdp_socket() {
        auto socket = net::UdpSocket::bind({IpAddress::any_v4(), 1900}).value();
        socket.join_group({239, 255, 255, 250}, sockets::resolve_bind_device("v1")->index).value();
        return socket;
    }

    static net::Task<> answer_searches(net::UdpSocket socket, std::string location) {
        const std::string answer =
            "HTTP/1.1 200 OK\r\nST: urn:schemas-upnp-org:device:InternetGatewayDevice:1\r\n"
            "USN: uuid:1\r\nLOCATION: " +
            location + "\r\n\r\n";
        std::array<std::uint8_t, 1500> buffer;
        while (const auto search = co_await socket.receive(buffer)) {
            const auto sent = co_await socket.send(answer, search->from);
            EXPECT_TRUE(sent);
        }
    }

    static net::Task<Result<net::HttpAnswer>> answer(Actions actions, net::IncomingRequest request) {
        if (request.method == "GET") {
            co_return net::HttpAnswer{.body = R"(<root><device><serviceList>
                <service><serviceType>urn:schemas-upnp-org:service:WANCommonInterfaceConfig:1</serviceType></service>
                <service><serviceType>urn:schemas-upnp-org:service:WANIPConnection:1</serviceType>
                <controlURL>/control</controlURL></service></serviceList></device></root>)"};
        }
        if (request.body.contains("PortMapping"))
            actions->with([&](auto& all) { all.push_back(request.body); });
        co_return net::HttpAnswer{.body = "<s:Envelope></s:Envelope>"};
    }

    Actions actions_ = std::make_shared<Actions::element_type>();
    net::HttpServer http_;
    net::AbortOnDrop ssdp_;
};

TEST(PortForwarding, MapsThePortAndTakesItBack) {
    RUN_IN_OWN_NETWORK();
    const test::NetworkHost far;
    test::connect_to(far, {"v0", "192.168.77.1/24"}, {"v1", "192.168.77.2/24"});
    const Router router(far);
    {
        const net::AbortOnDrop forwarding(net::spawn(forward_port(42800, "v0")));
        ASSERT_TRUE(test::eventually([&] { return router.actions().size() == 2; }));
    }
    ASSERT_TRUE(test::eventually([&] { return router.actions().size() == 4; }));

    using testing::HasSubstr;
    const auto action = [](const char* name, const char* protocol) {
        return AllOf(HasSubstr(name), HasSubstr(protocol), HasSubstr("<NewExternalPort>42800<"));
    };
    EXPECT_THAT(router.actions(),
                ElementsAre(action("AddPortMapping", "TCP"), action("AddPortMapping", "UDP"),
                            action("DeletePortMapping", "TCP"), action("DeletePortMapping", "UDP")));
    EXPECT_THAT(router.actions()[0], HasSubstr("<NewInternalClient>192.168.77.1<"));
}

TEST(PortForwarding, ARouterCannotLureARequestOffTheDevice) {
    RUN_IN_OWN_NETWORK();
    const test::NetworkHost far;
    const test::NetworkHost outside;
    test::connect_to(far, {"v0", "192.168.77.1/24"}, {"v1", "192.168.77.2/24"});
    test::connect_to(outside, {"w0", "192.168.88.1/24"}, {"w1", "192.168.88.2/24"});
    const Router router(far, "http://192.168.88.2:5000/root.xml");
    auto spy = outside.run([] { return net::TcpListener::bind({{192, 168, 88, 2}, 5000}).value(); });
    const net::AbortOnDrop forwarding(net::spawn(forward_port(42800, "v0")));
    EXPECT_FALSE(net::block_on(net::with_timeout(3s, spy.accept())));
}

TEST(PortForwarding, HangsUpOnAnEndlessDescription) {
    RUN_IN_OWN_NETWORK();
    const test::NetworkHost far;
    test::connect_to(far, {"v0", "192.168.77.1/24"}, {"v1", "192.168.77.2/24"});
    const Router router(far, "http://192.168.77.2:5001/root.xml");
    auto listener = far.run([] { return net::TcpListener::bind({{192, 168, 77, 2}, 5001}).value(); });
    test::configure_network("ip route add default via 192.168.77.2");
    const net::AbortOnDrop forwarding(net::spawn(forward_port(42800, "")));
    auto stream = net::block_on(net::with_timeout(30s, listener.accept())).value();
    Result<> written = net::block_on(stream.write("HTTP/1.1 200 OK\r\n\r\n"));
    const std::string mebibyte(1 << 20, ' ');
    for (int count = 0; written && count < 64; ++count) written = net::block_on(stream.write(mebibyte));
    EXPECT_FALSE(written);
}

}  // namespace
}  // namespace qv::engine
