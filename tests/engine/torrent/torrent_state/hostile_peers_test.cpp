// Peers that use the protocol's own means to keep a download from ending, or to fill our memory.
#include "engine/torrent/torrent_state/live/peer_table.h"
#include "tests/engine/torrent/torrent_state/torrent_fixture.h"

namespace qv::engine {
namespace {

using namespace std::chrono_literals;

const test::TestTorrentSpec two_pieces{.length = 4 * chunk_size, .piece_length = 2 * chunk_size};
const test::FakeSeeder distant_seeder{.time_per_block = 200ms};

net::Task<> repeat(test::ScriptedPeer peer, std::vector<Message> messages, net::Clock::duration period) {
    for (;;) {
        co_await net::sleep_for(period);
        for (const Message& message : messages) peer.send(message);
    }
}

class HostilePeers : public test::TorrentFixture {
protected:
    test::ScriptedPeer connect_with_everything() {
        test::ScriptedPeer peer = connect();
        const Bytes all(content->info->lengths.bitfield_bytes(), 0xff);
        peer.send(message::Bitfield{all});
        peer.send(message::Unchoke{});
        run_for(1ms);
        return peer;
    }
};

TEST_F(HostilePeers, TwoThatStallCannotPassAPieceToAndFro) {
    create(two_pieces);
    start();
    for (int i = 0; i < 2; ++i) net::spawn(repeat(connect_with_everything(), {message::Have{0}}, 70ms));
    run_for(1s);
    connect_seeder(distant_seeder);
    EXPECT_TRUE(completes_within(1min));
}

TEST_F(HostilePeers, OneThatWasFastOnceCannotStealAPieceBackForEver) {
    create(two_pieces);
    start();
    test::ScriptedPeer thief = connect_with_everything();
    run_for(10ms);
    for (const std::uint32_t index : {0, 1}) {
        const ChunkInfo chunk = content->info->lengths.chunk(0, index);
        thief.send(message::Piece{0, chunk.offset, content->block(chunk)});
    }
    net::spawn(repeat(std::move(thief), {message::Have{0}}, 20ms));
    connect_seeder(distant_seeder);
    EXPECT_TRUE(completes_within(5min));
}

TEST_F(HostilePeers, OneThatChokesAndUnchokesCannotKeepItsPiecesYoung) {
    create(two_pieces);
    start();
    test::ScriptedPeer peer = connect_with_everything();
    peer.send(message::ExtendedHandshake{.reqq = 2});
    net::spawn(repeat(std::move(peer), {message::Choke{}, message::Unchoke{}}, 300ms));
    run_for(1s);
    connect_seeder(distant_seeder);
    EXPECT_TRUE(completes_within(20s));
}

TEST_F(HostilePeers, OneThatHardlyReadsCannotPileUpOurRequests) {
    options.peer_connection.read_write_timeout = 1h;  // as if it took a few bytes now and then
    create({.length = 128 * chunk_size});
    start();
    test::ScriptedPeer peer = connect_with_everything();
    our_end.lock()->stalled = true;
    net::spawn(repeat(std::move(peer), {message::Choke{}, message::Unchoke{}}, 500ms));
    run_for(10min);
    EXPECT_EQ(peer_counts().live, 0U);
}

TEST_F(HostilePeers, IdleOnesCannotKeepEveryPlace) {
    options.live_peer_limit = 3;
    create(two_pieces);
    start();
    for (int i = 0; i < 3; ++i) {
        test::ScriptedPeer idle = connect();
        idle.send(message::Pex{.added = {test::peer_address}});
        net::spawn(repeat(std::move(idle), {message::KeepAlive{}}, 5s));
    }
    const auto dials = [&] { return session->connector->stats(ConnectionKind::utp, false).attempts.load(); };
    for (int i = 0; i < 24 && dials() == 0; ++i) run_for(5s);
    ASSERT_GT(dials(), 0U);
    answer_as_seeder();
    EXPECT_TRUE(completes_within(1min));
}

TEST_F(HostilePeers, SilentOnesLeaveAtOnceWhenTheirPlacesAreNeeded) {
    options.live_peer_limit = 4;
    create(two_pieces);
    start();
    const test::ScriptedPeer first = connect();
    run_for(35s);
    EXPECT_EQ(peer_counts().live, 1U);
    const auto needed = net::now();
    const std::array others{connect(), connect(), connect()};
    others[0].send(message::Pex{.added = {test::peer_address}});
    answer_as_seeder();
    EXPECT_LE(net::now() - needed, 10s);
    EXPECT_TRUE(completes_within(1min));
}

TEST_F(HostilePeers, InventedAddressesDoNotKeepRealOnesFromBeingDialled) {
    transport->delay = 1h;
    create(two_pieces);
    start();
    const test::ScriptedPeer liar = connect();
    for (std::uint8_t host = 1; host <= 4; ++host) {
        message::Pex pex;
        for (std::uint16_t port = 1; port <= 5000; ++port) pex.added.push_back({{10, 9, 9, host}, port});
        liar.send(pex);
    }
    run_for(1s);
    // Each takes a whole connect timeout, and whatever a tracker names next waits behind them.
    EXPECT_LE(peer_counts().queued, 2 * default_live_peer_limit + 1);
    EXPECT_GE(peer_counts().connecting, default_live_peer_limit - 1);
}

TEST_F(HostilePeers, VisitsFromEverNewPortsDoNotGrowTheTableForEver) {
    const net::Queue<WriterRequest> writer;
    PeerTable table(session, net::Queue<Endpoint>().sender);
    for (const std::uint8_t host : {1, 2}) {
        for (std::uint16_t port = 1; port <= 35'000; ++port) {
            const auto peer =
                table.admit_incoming({{10, 9, 9, host}, port}, ConnectionKind::tcp, writer.sender);
            if (port % 2 == 0) {
                table.mark_dead(*peer, {});
            } else {
                table.mark_not_needed(*peer);
            }
        }
    }
    EXPECT_EQ(table.counts().dead + table.counts().not_needed, 65'536U);
}

}  // namespace
}  // namespace qv::engine
