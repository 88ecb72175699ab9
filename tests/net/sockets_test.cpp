#include <gmock/gmock.h>
#include <net/if.h>

#include "net/connect.h"
#include "net/relay.h"
#include "net/resolve.h"
#include "net/runtime.h"
#include "net/socks.h"
#include "net/tcp.h"
#include "net/test_runtime.h"
#include "net/udp.h"
#include "platform/network_interfaces.h"
#include "tests/net/raw_peer.h"
#include "tests/support/network_namespace.h"
#include "tests/support/results.h"

namespace qv::net {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

const Endpoint any_local_port{IpAddress::loopback_v4()};

// --- TCP ------------------------------------------------------------------------------------------

struct Pair {
    TcpStream client, server;
};
Task<Result<Pair>> connected() {
    QV_CO_TRY(auto listener, TcpListener::bind(any_local_port));
    QV_CO_TRY(auto client, co_await TcpStream::connect(listener.local(), "lo"));
    QV_CO_TRY(auto server, co_await listener.accept());
    co_return Pair(std::move(client), std::move(server));
}

Task<Result<std::size_t>> read_all(TcpStream& stream, std::size_t& odd) {
    std::array<std::uint8_t, 1000> first;
    std::array<std::uint8_t, 70'000> second;
    std::size_t sum = 0;
    for (;;) {
        QV_CO_TRY(const std::size_t count, co_await stream.read(first, second));
        if (count == 0) co_return sum;
        for (std::size_t i = 0; i < count; ++i)
            odd += (i < first.size() ? first[i] : second[i - first.size()]) != (sum + i) % 251;
        sum += count;
    }
}
Task<Result<>> write_and_finish(TcpStream& stream, ByteView first, ByteView second) {
    QV_CO_TRY(co_await stream.write(first, second));
    co_return co_await stream.finish();
}
Task<> exchange_much() {
    auto both = co_await connected();
    Bytes bytes(5'000'000);
    for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<std::uint8_t>(i % 251);
    const ByteView first = ByteView(bytes).first(3'000'001);
    const ByteView second = ByteView(bytes).subspan(first.size());
    // Both directions at once, each far more than the system keeps for a reader.
    std::size_t odd = 0;
    const auto [a, b, c, d] = co_await join(write_and_finish(both->client, first, second),
                                            write_and_finish(both->server, first, second),
                                            read_all(both->client, odd), read_all(both->server, odd));
    EXPECT_TRUE(a && b);
    EXPECT_EQ(c, bytes.size());
    EXPECT_EQ(d, bytes.size());
    EXPECT_EQ(odd, 0u);
}

TEST(Tcp, CarriesBothDirectionsAtOnce) { block_on(exchange_much()); }

Task<> meet_refusals() {
    Endpoint closed;
    {
        auto listener = TcpListener::bind(any_local_port);
        closed = listener->local();
        const auto taken = TcpListener::bind(closed);
        EXPECT_EQ(taken.error().message(), "error binding: Address already in use (os error 98)");
    }
    const auto refused = co_await TcpStream::connect(closed);
    EXPECT_THAT(refused.error().message(), HasSubstr("Connection refused"));

    BindOptions options;
    options.device = "no-such-device";
    EXPECT_THAT(TcpListener::bind(any_local_port, options).error().message(),
                HasSubstr("error setting bind device: "));

    auto both = co_await connected();
    std::array<std::uint8_t, 4> buffer;
    EXPECT_OK(co_await both->server.write("ab"));
    EXPECT_OK(co_await both->server.finish());
    const auto short_read = co_await read_exactly(both->client, buffer);
    EXPECT_EQ(short_read.error().kind(), ErrorKind::unexpected_end);
    co_await both->client.hung_up();
}

TEST(Tcp, ReportsWhatWentWrong) { block_on(meet_refusals()); }

TEST(Tcp, ConnectsOnlyToTheAllowedAddressesOfAHost) {
    const auto listener = TcpListener::bind(any_local_port).value();
    const auto connect = [&](AddressFilter allow) {
        return block_on(connect_to_host("localhost", listener.local().port, std::move(allow)));
    };
    EXPECT_EQ(connect(nullptr).value().peer(), listener.local());
    EXPECT_EQ(connect([](const IpAddress&) { return false; }).error().kind(), ErrorKind::access_denied);
}

Task<Result<>> relay_between(TcpStream one, TcpStream other) { co_return co_await relay(one, other); }

TEST(Relay, PassesOnAHalfCloseAndEndsWithAFailure) {
    const auto read_to_end = [](TcpStream& stream) {
        std::size_t odd = 0;
        return block_on(read_all(stream, odd));
    };
    auto near = block_on(connected()).value(), far = block_on(connected()).value();
    const auto relaying = spawn(relay_between(std::move(near.server), std::move(far.client)));
    ASSERT_OK(block_on(write_and_finish(near.client, "ques", "tion")));
    EXPECT_EQ(read_to_end(far.server), 8u);
    ASSERT_OK(block_on(write_and_finish(far.server, "ans", "wer")));
    EXPECT_EQ(read_to_end(near.client), 6u);
    EXPECT_OK(block_on(relaying.result()).value());

    // One end resets its connection, by closing with bytes unread, while the other stays silent.
    near = block_on(connected()).value();
    far = block_on(connected()).value();
    ASSERT_OK(block_on(far.client.write("unread")));
    const auto failing = spawn(relay_between(std::move(near.server), std::move(far.client)));
    std::array<std::uint8_t, 1> byte;
    ASSERT_OK(block_on(read_exactly(far.server, byte)));
    { const TcpStream closing = std::move(far.server); }
    EXPECT_THAT(test::failure_of(block_on(failing.result()).value()), HasSubstr("reset"));
}

// --- UDP ------------------------------------------------------------------------------------------

Task<> send_between(UdpSocket from, UdpSocket to, IpAddress address) {
    std::array<std::uint8_t, 4> buffer;
    // The waiting receiver is woken by the first datagram; the rest waits in the socket.
    auto [received, sent] = co_await join(with_timeout(5s, to.receive(buffer)),
                                          from.send("first", Endpoint(address, to.local().port)));
    EXPECT_TRUE(sent) << sent.error().message();
    if (!received) {
        ADD_FAILURE() << received.error().message();
        co_return;
    }
    EXPECT_EQ(received->size, 4u);  // the buffer's size
    EXPECT_EQ(ByteView(buffer).text(), "firs");
    EXPECT_EQ(received->from, Endpoint(address, from.local().port));

    EXPECT_OK(co_await to.send("", received->from));
    const auto answer = co_await with_timeout(5s, from.receive(buffer));
    EXPECT_EQ(answer->size, 0u);
    EXPECT_EQ(answer->from.port, to.local().port);
}

TEST(Udp, OneSocketSpeaksBothVersions) {
    const auto v4 = [] { return UdpSocket::bind(any_local_port).value(); };
    const auto both = [] { return UdpSocket::bind({IpAddress::any_v6()}, {.dual_stack = true}).value(); };
    block_on(send_between(v4(), v4(), IpAddress::loopback_v4()));
    block_on(send_between(v4(), both(), IpAddress::loopback_v4()));
    block_on(send_between(both(), v4(), IpAddress::loopback_v4()));
}

// Two programs share the port of a group, as those do that look for devices.
Task<> meet_in_group(bool dual_stack) {
    const IpAddress group(239, 192, 77, 1);
    const Endpoint any{dual_stack ? IpAddress::any_v6() : IpAddress::any_v4()};
    BindOptions options;
    options.dual_stack = dual_stack;
    options.reuse_address = true;
    auto one = UdpSocket::bind(any, options).value();
    auto two = UdpSocket::bind({any.address, one.local().port}, options).value();

    unsigned loopback = 0;
    const auto interfaces = platform::network_interfaces().value();
    for (const auto& interface : interfaces)
        if (interface.type == platform::InterfaceType::loopback) loopback = interface.index;
    EXPECT_TRUE(one.join_group(group, loopback));
    EXPECT_TRUE(two.join_group(group, loopback));
    const auto sent = co_await one.send("here?", Endpoint(group, one.local().port), loopback);
    EXPECT_TRUE(sent) << sent.error().message();
    std::array<std::uint8_t, 10> buffer;
    for (UdpSocket* socket : {&one, &two}) {
        const auto received = co_await with_timeout(5s, socket->receive(buffer));
        EXPECT_EQ(received.value_or(UdpSocket::Datagram()).from.port, one.local().port);
    }
}

TEST(Udp, GroupsReachEverybodyOnTheChosenInterface) {
    RUN_IN_OWN_NETWORK();
    block_on(meet_in_group(false));
    block_on(meet_in_group(true));
}

TEST(Udp, SharesAPortWithThoseWhoAskForTheSame) {
    const auto first = UdpSocket::bind(any_local_port, {.reuse_port = true}).value();
    EXPECT_OK(UdpSocket::bind(first.local(), {.reuse_port = true}));
    EXPECT_FALSE(UdpSocket::bind(first.local()));
}

TEST(Udp, ReceivesWhatItSendsToItsOwnGroup) {
    RUN_IN_OWN_NETWORK();
    const test::NetworkHost far;
    test::connect_to(far, {"v0", "192.168.77.1/24"}, {"v1", "192.168.77.2/24"});
    const unsigned interface = ::if_nametoindex("v0");
    const IpAddress group(239, 192, 77, 1);
    for (const IpAddress& any : {IpAddress::any_v4(), IpAddress::any_v6()}) {
        auto socket = UdpSocket::bind({any}, {.dual_stack = true}).value();
        const Endpoint to(group, socket.local().port);
        ASSERT_OK(socket.join_group(group, interface));
        ASSERT_OK(socket.set_multicast_hops(4));
        ASSERT_OK(socket.set_receive_buffer_size(1 << 20));
        ASSERT_OK(block_on(socket.send("looped", to, interface)));
        std::array<std::uint8_t, 16> buffer;
        const auto received = block_on(with_timeout(30s, socket.receive(buffer)));
        ASSERT_OK(received);
        EXPECT_EQ(received->size, 6u);
    }
}

// --- Names ----------------------------------------------------------------------------------------

TEST(Resolve, ReturnsAddressesWithThePort) {
    EXPECT_EQ(block_on(resolve("::1", 80)), std::vector{*Endpoint::parse("[::1]:80")});
    const auto found = block_on(resolve("localhost", 443)).value();
    EXPECT_THAT(found, testing::Contains(Endpoint(IpAddress::loopback_v4(), 443)));
    EXPECT_EQ(block_on(resolve("not a name", 80)).error().kind(), ErrorKind::not_found);
    EXPECT_EQ(block_on(resolve(std::string("localhost\0.evil", 15), 80)).error().kind(),
              ErrorKind::invalid_input);
    EXPECT_EQ(source_address_toward(IpAddress(127, 0, 0, 9)), IpAddress::loopback_v4());
}

// --- SOCKS ----------------------------------------------------------------------------------------

Task<std::string> ask_through(SocksProxy proxy, Endpoint to) {
    auto stream = co_await connect_through(std::move(proxy), to);
    if (!stream) co_return stream.error().message();
    std::array<std::uint8_t, 5> buffer;
    const auto read = co_await read_exactly(*stream, buffer);
    co_return read ? std::string(ByteView(buffer).text()) : read.error().message();
}

TEST(Socks, ConnectsOrReportsWhyNot) {
    using namespace std::string_literals;
    const Endpoint v4 = *Endpoint::parse("1.2.3.4:258"), v6 = *Endpoint::parse("[::2]:80");
    const SocksProxy::Login login("me", "pass");
    const std::string ask_v4 = "\5\1\0\1\1\2\3\4\1\2"s;
    const std::string ask_v6 = "\5\1\0\4"s + std::string(15, '\0') + "\2\0\x50"s;
    const struct {
        std::string expects, sends;  // the proxy's part, a line each
        std::string outcome;
        Endpoint to;
        std::optional<SocksProxy::Login> login{};
    } cases[] = {
        {"\5\1\0"s + ask_v4, "\5\0\5\0\0\1\1\1\1\1\1\1hello"s, "hello", v4},
        {"\5\1\0"s + ask_v6, "\5\0\5\0\0\3\2ab\1\1hello"s, "hello", v6},
        {"\5\2\0\2\1\2me\4pass"s + ask_v4, "\5\2\1\0\5\0\0\4"s + std::string(18, 'x') + "hello", "hello", v4,
         login},
        {"\5\2\0\2"s + ask_v4, "\5\0\5\5\0\1"s, "connection refused", v4, login},
        {"\5\2\0\2\1\2me\4pass"s, "\5\2\1\1"s, "the proxy refused the login", v4, login},
        {"\5\1\0"s, "\5\2"s, "the proxy wants another login", v4},
        {"\5\1\0"s, "HTTP/1.1 400 Bad Request"s, "not a SOCKS5 proxy", v4},
        {"\5\1\0"s, "\5"s, "the connection ended too early", v4},
    };
    RawServer server([&](RawPeer& peer, int number) {
        const auto& c = cases[number];
        peer.send(c.sends);
        EXPECT_EQ(peer.read_bytes(c.expects.size()), c.expects) << c.outcome;
    });
    for (const auto& c : cases)
        EXPECT_EQ(block_on(ask_through(SocksProxy("localhost", server.port(), c.login), c.to)), c.outcome);
}

}  // namespace
}  // namespace qv::net
