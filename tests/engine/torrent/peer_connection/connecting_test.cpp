#include <gmock/gmock.h>

#include "engine/torrent/peer_connection/negotiation.h"
#include "engine/torrent/peer_connection/rate_limits.h"
#include "net/tcp.h"
#include "net/test_runtime.h"
#include "tests/engine/torrent/peer_connection/scripted_peer.h"
#include "tests/support/network_namespace.h"
#include "tests/support/results.h"

namespace qv::engine {
namespace {

using namespace std::literals;
using test::failure_of;
using test::peer_address;
using testing::MatchesRegex;

class Connecting : public testing::Test {
protected:
    net::JoinHandle<Result<ConnectedPeerStream>> dial(MseMode mode) {
        return net::spawn(
            mse_connect_outgoing(test::connector_over(utp), peer_address, ours, {.mse_mode = mode}));
    }
    Result<AcceptedPeerStream> accept(MseMode mode) {
        return net::block_on(mse_accept_incoming_handshake(utp->next_far_end(), peer_address, mode, 10s,
                                                           {KnownSkey(ours.info_hash)}));
    }
    static Result<PeerStream> connect(StreamConnector::Options options, Endpoint peer) {
        StreamConnector connector(std::move(options));
        return net::block_on(connector.connect_peer_stream(peer, 10s));
    }

    net::TestRuntime runtime;
    const std::shared_ptr<test::MemoryTransport> utp = std::make_shared<test::MemoryTransport>();
    const Handshake ours = Handshake::ours(Id160{{7}}, test::our_id);
};

TEST_F(Connecting, ModesThatAgreeCarryMessagesBothWays) {
    using enum MseMode;
    for (const auto& [out, in] : {std::pair{disabled, disabled},
                                  {disabled, preferred},
                                  {preferred, preferred},
                                  {preferred, forced},
                                  {forced, preferred}}) {
        const auto dialling = dial(out);
        auto accepted = accept(in).value();
        const auto connected = test::result_of(dialling).value();
        EXPECT_EQ(accepted.handshake.encode(), ours.encode());
        EXPECT_EQ(accepted.encrypted, out != disabled);
        EXPECT_EQ(connected.encrypted, out != disabled);

        for (const auto& [from, to] :
             {std::pair{connected.stream, accepted.stream}, {accepted.stream, connected.stream}}) {
            ASSERT_OK(net::block_on(from->write("\0\0\0\5\4"sv, "\0\0\0\11"sv)));
            EXPECT_EQ(describe(net::block_on(accepted.read_buf.read_message(*to, 10s)).value()), "Have(9)");
        }
    }
}

TEST_F(Connecting, APeerThatDoesNotEncryptIsRedialledUnlessEncryptionIsForced) {
    const std::function<void(test::MemoryStream&)> answers[] = {
        [](test::MemoryStream&) {},
        [](test::MemoryStream& peer) { peer.close(); },
        [&](test::MemoryStream& peer) { peer.send(ours.encode()); },
        [](test::MemoryStream& peer) { peer.send(Bytes(1000, 7)); },
    };
    for (const auto& answer : answers) {
        const auto preferring = dial(MseMode::preferred);
        const auto first = utp->next_far_end();
        answer(*first);
        ASSERT_OK(accept(MseMode::disabled));
        EXPECT_FALSE(test::result_of(preferring).value().encrypted);

        const auto forcing = dial(MseMode::forced);
        const auto only = utp->next_far_end();
        answer(*only);
        EXPECT_EQ(failure_of(test::result_of(forcing)),
                  "MSE is forced, but the peer did not complete the MSE handshake");
    }
}

TEST_F(Connecting, TheListenerRefusesPlaintextWhenForcedAndSilenceAlways) {
    const auto dialling = dial(MseMode::disabled);
    EXPECT_EQ(failure_of(accept(MseMode::forced)),
              "MSE is forced, rejecting plaintext connection from 10.0.0.7:6881");
    const auto silent = net::block_on(utp->connect(peer_address));
    EXPECT_EQ(failure_of(accept(MseMode::preferred)), "MSE incoming handshake timed out");
}

TEST_F(Connecting, TcpGoesFirstAndUtpFollowsItsFailureAtOnce) {
    std::optional listener = net::TcpListener::bind(Endpoint{IpAddress::loopback_v4()}).value();
    const Endpoint peer = listener->local();
    StreamConnector connector({.utp = utp});
    const auto start = net::now();
    EXPECT_EQ(net::block_on(connector.connect_peer_stream(peer, 10s)).value().kind, ConnectionKind::tcp);
    EXPECT_EQ(connector.stats(ConnectionKind::utp, false).attempts, 0U);

    listener.reset();
    EXPECT_EQ(net::block_on(connector.connect_peer_stream(peer, 10s)).value().kind, ConnectionKind::utp);
    EXPECT_LT(net::now() - start, 1s);
    const ConnectionStats& tcp = connector.stats(ConnectionKind::tcp, false);
    EXPECT_THAT((std::vector<std::uint64_t>{tcp.attempts, tcp.successes, tcp.errors}),
                testing::ElementsAre(2, 1, 1));

    utp->refusal = Error("no");
    EXPECT_THAT(failure_of(connect({.utp = utp}, peer)),
                MatchesRegex("error connecting: TCP=.*refused.* uTP=no"));
    EXPECT_THAT(failure_of(connect({}, peer)), MatchesRegex("error connecting over TCP: .*refused.*"));
    EXPECT_EQ(failure_of(connect({.utp = utp, .tcp_enabled = false}, peer)), "error connecting over uTP: no");
    const net::SocksProxy proxy{"127.0.0.1", peer.port};
    EXPECT_THAT(failure_of(connect({.proxy = proxy, .utp = utp}, peer)),
                MatchesRegex("error connecting through proxy: .*"));
}

TEST_F(Connecting, UtpIsHeldBackForASecondWhileTcpHangs) {
    RUN_IN_OWN_NETWORK();
    // Whatever goes to the peer ends at a link where nobody has its address.
    test::configure_network(
        "ip link add v0 type veth peer name v1; ip addr add 10.0.0.1/24 dev v0; ip link set v0 up; ip link "
        "set v1 up;"
        "ip neigh add 10.0.0.7 lladdr 02:00:00:00:00:07 dev v0");
    const auto start = net::now();
    EXPECT_EQ(connect({.utp = utp}, peer_address).value().kind, ConnectionKind::utp);
    EXPECT_EQ(net::now() - start, 1s);

    utp->delay = 9500ms;
    EXPECT_EQ(failure_of(connect({.utp = utp}, peer_address)), "timeout connecting");
}

TEST_F(Connecting, RefusesWhatItCannotDial) {
    const StreamConnector::Options options{.tcp_enabled = false, .ipv4_only = true};
    EXPECT_EQ(failure_of(connect(options, {peer_address.address, 0})),
              "invalid peer address (port 0): 10.0.0.7:0");
    EXPECT_EQ(failure_of(connect(options, *Endpoint::parse("[::1]:1"))),
              "ipv6 disabled, skipping connection to [::1]:1");
    EXPECT_EQ(failure_of(connect(options, peer_address)), "can't connect, all connection methods disabled");
}

TEST(SocksProxyUrl, IsReadStrictly) {
    const auto proxy = parse_socks_proxy_url("socks5://me:p%40ss@[::1]:1080").value();
    EXPECT_EQ(proxy.host + " " + proxy.login->name + " " + proxy.login->password, "::1 me p@ss");
    EXPECT_FALSE(parse_socks_proxy_url("socks5://me@host:1080").value().login);
    EXPECT_EQ(failure_of(parse_socks_proxy_url("socks5h://host:1")), "proxy URL should have socks5 scheme");
    EXPECT_EQ(failure_of(parse_socks_proxy_url("socks5:x")), "missing host");
    EXPECT_EQ(failure_of(parse_socks_proxy_url("socks5://host")), "missing port");
    EXPECT_EQ(parse_socks_proxy_url("no url").error().text(), "invalid proxy URL");
}

TEST(RateLimits, ALimitBelowOneChunkStillAdmitsChunksAtItsRate) {
    const net::TestRuntime runtime;
    const RateLimits limits(std::nullopt, chunk_size / 4);
    const auto start = net::now();
    for (int i = 0; i < 3; ++i) ASSERT_OK(net::block_on(limits.upload.acquire(chunk_size)));
    EXPECT_EQ(net::now() - start, 8s);
}

}  // namespace
}  // namespace qv::engine
