// Whole nodes on real sockets.
#include <gmock/gmock.h>

#include "engine/dht/dht.h"
#include "engine/dht/dht_node.h"
#include "net/test_runtime.h"
#include "net/udp.h"
#include "tests/engine/dht/samples.h"
#include "tests/support/eventually.h"
#include "tests/support/network_namespace.h"
#include "tests/support/results.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/temporary_variable.h"

namespace qv::dht {
namespace {

using namespace std::chrono_literals;
using test::failure_of;
using testing::StartsWith;

DhtConfig bootstrapping_from(std::string host) {
    return {.bootstrap_hosts = std::vector{std::move(host)}, .port = 7000};
}

TEST(DhtWorker, ServesBothFamiliesThroughOneSocketUntilItIsCancelled) {
    RUN_IN_OWN_NETWORK();
    const net::TestRuntime runtime;
    const DhtConfig config = bootstrapping_from("127.0.0.1:7000");
    const auto node = create_dht_node(config).value();
    EXPECT_THAT(failure_of(create_dht_node(config)), StartsWith("error binding UDP socket: error binding: "));

    for (const Endpoint& to : {at("127.0.0.1:7000"), at("[::1]:7000")}) {
        auto socket = net::UdpSocket::bind({to.address}).value();
        ASSERT_OK(net::block_on(socket.send("d1:ade1:q4:vote1:t1:x1:y1:qe", to)));
        const Bytes ping = encode_message({PingRequest(), "t"});
        ASSERT_OK(net::block_on(socket.send(ping, to)));
        Bytes buffer(1500);
        buffer.resize(net::block_on(net::with_timeout(5s, socket.receive(buffer))).value().size);
        EXPECT_EQ(decode_message(buffer).value(), (Message{Response{node->id()}, "t", {}, socket.local()}));
    }

    EXPECT_THAT(failure_of(net::block_on(node->request(PingRequest(), at("192.0.2.1:1")))),
                StartsWith("error sending: "));

    DhtPeerStream search = get_peers(node, id_of("01"), std::nullopt);
    config.cancel.cancel();
    EXPECT_EQ(net::block_on(search.next()), std::nullopt);
    EXPECT_EQ(failure_of(net::block_on(node->request(PingRequest(), host(1)))), "dht is dead");
    EXPECT_OK(net::UdpSocket::bind(at("0.0.0.0:7000")));
}

TEST(DhtWorker, TakesItsQueryRateFromTheEnvironment) {
    RUN_IN_OWN_NETWORK();
    const std::pair<std::string, std::uint32_t> cases[] = {{"+40", 40}, {"9", 250}, {"fast", 250}};
    for (const auto& [text, rate] : cases) {
        const net::TestRuntime runtime;
        const test::TemporaryVariable variable("DHT_QUERIES_PER_SECOND", text);
        EXPECT_EQ(create_dht_node(bootstrapping_from("127.0.0.1:9")).value()->settings().queries_per_second,
                  rate);
    }
}

TEST(DhtWorker, FindsAnnouncesAndStoresPeersAmongPackagedNodes) {
    RUN_IN_OWN_NETWORK();
    const test::NetworkHost far;
    test::connect_to(far, {"v0", "192.168.77.1/24"}, {"v1", "192.168.77.2/24"});
    far.configure("ip addr add 192.168.77.3/24 dev v1; ip addr add 192.168.77.4/24 dev v1");
    const test::TemporaryFolder folder;
    auto others =
        platform::start_program(far.command({.program = "/usr/bin/python3",
                                             .arguments = {QV_PACKAGED_NODES, folder.path(), "192.168.77.2",
                                                           "192.168.77.3", "192.168.77.4"},
                                             .input = platform::Stream::pipe,
                                             .output = platform::Stream::pipe,
                                             .errors = platform::Stream::same}))
            .value();
    const auto command = [&](const std::string& line) { EXPECT_OK(others.input.write(line + "\n")); };
    const auto await_found = [&](const Id160& info_hash, int port) {
        command(fmt::format("find {} {}", info_hash.hex(), port));
        EXPECT_EQ(others.output.next_line(), "found");
    };
    const Endpoint sharer = at("192.168.77.4:6881");
    const Id160 shared = id_of("12345");
    command("share " + shared.hex());
    await_found(shared, sharer.port);

    const DhtConfig config = bootstrapping_from("192.168.77.2:6881");
    const net::CancelGuard stop(config.cancel);
    const auto node = create_dht_node(config).value();
    EXPECT_EQ(net::block_on(net::with_timeout(60s, get_peers(node, shared, std::nullopt).next())), sharer);

    // Only a node whose id is near the info hash is announced to, and only such a one stores an announce.
    const Answer pong = net::block_on(node->request(PingRequest{node->id()}, sharer)).value();
    const Id160 near_theirs = std::get<Response>(pong).id;
    const DhtPeerStream announcing = get_peers(node, near_theirs, 4240);
    await_found(near_theirs, 4240);

    command("meet 192.168.77.1 7000");
    command("share " + node->id().hex());
    EXPECT_TRUE(test::eventually([&] {
        return node->snapshot().peer_store.get_for_info_hash(node->id(), {.v4 = true}) == std::vector{sharer};
    }));
}

}  // namespace
}  // namespace qv::dht
