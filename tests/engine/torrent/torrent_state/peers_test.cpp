// A live torrent among peers that are honest, slow, mute or lying.
#include <numeric>

#include "engine/torrent/torrent_state/live/peer_table.h"
#include "engine/torrent/torrent_state/live/pex_sender.h"
#include "engine/torrent/torrent_state/live/request_window.h"
#include "tests/engine/torrent/torrent_state/torrent_fixture.h"

namespace qv::engine {
namespace {

using namespace std::chrono_literals;
using test::peer_address;
using testing::ElementsAre;

const test::TestTorrentSpec show{.files = {{"one", 3'000'000}, {"empty", 0}, {"two", 1'000'001}},
                                 .piece_length = 4 * chunk_size};

class Peers : public test::TorrentFixture {
protected:
    // Skips messages of other kinds.
    template <class Kind>
    static Kind next(test::ScriptedPeer& peer) {
        for (;;) {
            const Message received = peer.read();
            if (const auto* found = std::get_if<Kind>(&received)) return *found;
        }
    }
    test::ScriptedPeer connect_and_shake_hands() {
        test::ScriptedPeer peer = connect();
        peer.read_handshake();
        return peer;
    }
};

TEST_F(Peers, DownloadsFromSeveralAndThenLetsTheSeedersGo) {
    create(show);
    start();
    const auto seeders = {connect_seeder(), connect_seeder()};
    ASSERT_TRUE(completes_within(1s));
    run_for(1s);
    for (const auto& seeder : seeders) {
        EXPECT_GT(seeder->requests.size(), 50U);
        EXPECT_TRUE(seeder->disconnected);
    }
    const TorrentStatsSnapshot stats = torrent->torrent_stats_snapshot();
    EXPECT_THAT(stats.file_progress, ElementsAre(3'000'000, 0, 1'000'001));
    EXPECT_EQ(stats.live->verified_bytes, 4'000'001U);
    EXPECT_EQ(stats.live->peer_counts.not_needed, 2U);
    EXPECT_EQ(session->stats.fetched_bytes, stats.live->fetched_bytes);
}

TEST_F(Peers, DropsAPeerThatSendsBadData) {
    create(show);
    start();
    const auto bad = connect_seeder({.corrupts = true});
    connect_seeder();
    ASSERT_TRUE(completes_within(1s));
    EXPECT_TRUE(bad->disconnected);
    EXPECT_EQ(peer_counts().dead, 1U);
}

TEST_F(Peers, AsksAgainForWhatAChokeDiscarded) {
    create(show);
    start();
    connect_seeder({.chokes_after = 6});
    EXPECT_TRUE(completes_within(2s));
}

TEST_F(Peers, TakesPiecesAwayFromAPeerThatStalls) {
    create(show);
    start();
    const auto mute = connect_seeder({.stalls_after = 1});
    run_for(1s);
    EXPECT_EQ(mute->requests.size(), RequestWindow::initial_size);
    connect_seeder();
    ASSERT_TRUE(completes_within(11s));
    EXPECT_GE(mute->cancels, RequestWindow::initial_size - 1);
    EXPECT_GT(peer_counts().steals, 0U);
}

TEST_F(Peers, OpensTheWindowOfAPeerThatAnswersTwiceASecondInTwoRounds) {
    create({.length = 512 * chunk_size});
    start();
    test::ScriptedPeer peer = connect_and_shake_hands();
    const Bytes all(content->info->lengths.bitfield_bytes(), 0xff);
    peer.send(message::Bitfield{all});
    peer.send(message::Unchoke{});
    std::vector<std::size_t> windows;
    while (windows.size() < 4) {
        std::vector<message::Request> open;
        while (const auto received = net::block_on(peer.buffer.read_message(*peer.stream, 500ms))) {
            if (const auto* request = std::get_if<message::Request>(&*received)) open.push_back(*request);
        }
        windows.push_back(open.size());
        for (const auto& [piece, offset, length] : open) {
            const ChunkInfo chunk = content->info->lengths.find_chunk(piece, offset, length).value();
            peer.send(message::Piece{piece, offset, content->block(chunk)});
        }
    }
    // A window is refilled only when an eighth of it is free.
    const auto about = [](std::size_t size) {
        return testing::AllOf(testing::Ge(size * 3 / 4), testing::Le(size));
    };
    EXPECT_THAT(windows, ElementsAre(16, about(68), about(128), about(128)));
}

TEST_F(Peers, GetsPastAStalledPeerThatHoldsEveryPiece) {
    create({.length = 100'000});
    start();
    connect_seeder({.stalls_after = 0});
    run_for(1s);
    connect_seeder();
    EXPECT_TRUE(completes_within(16s));
}

TEST_F(Peers, EndsTheConnectionOfALiar) {
    create(show);
    start();
    const Bytes block(chunk_size);
    const Bytes nine_bytes(9);
    const std::pair<std::string, Message> lies[] = {
        {"a bitfield of the wrong size", message::Bitfield{nine_bytes}},
        {"a block that nobody asked for", message::Piece{0, 0, block}},
        {"a block beyond the end", message::Piece{62, 0, block}},
        {"a block between two chunks", message::Piece{0, 1, block}},
        {"a request for a piece that we lack", message::Request{0, 0, chunk_size}},
        {"a request beyond the end", message::Request{0xffffffff, 0, chunk_size}},
        {"a request for too much", message::Request{0, 0, 0xffffffff}},
        {"a request for metadata beyond its end", message::MetadataRequest{0x40000}},
    };
    for (const auto& [what, lie] : lies) {
        const test::ScriptedPeer liar = connect_and_shake_hands();
        liar.send(message::Have{0xffffffff});  // only ignored
        run_for(1ms);
        EXPECT_EQ(peer_counts().live, 1U) << what;
        liar.send(lie);
        run_for(1ms);
        EXPECT_EQ(peer_counts().live, 0U) << what;
    }
}

TEST_F(Peers, KeepsToTheWindowOfAPeerAndFollowsItsHaves) {
    create({.length = 16 * chunk_size, .piece_length = 2 * chunk_size});
    start();
    test::ScriptedPeer peer = connect_and_shake_hands();
    peer.send(message::ExtendedHandshake{.reqq = 3});
    peer.send(message::Unchoke{});
    for (const std::uint32_t piece : {7, 3}) {
        peer.send(message::Have{piece});
        run_for(1ms);
    }
    peer.stream->close();
    std::vector<std::string> requests = peer.read_all();
    std::erase_if(requests, [](const std::string& text) { return !text.starts_with("Request"); });
    ASSERT_EQ(requests.size(), 3U);
    EXPECT_EQ(requests[0], "Request(piece=7, offset=0, length=16384)");
    EXPECT_EQ(requests[2], "Request(piece=3, offset=0, length=16384)");
}

// BEP 16: it names one piece at a time, the next when it hears that the one before has arrived.
TEST_F(Peers, GetsEveryPieceFromASuperSeeder) {
    options.upload_disabled = true;
    create({.length = 6 * chunk_size, .piece_length = 2 * chunk_size});
    start();
    test::ScriptedPeer seeder = connect_and_shake_hands();
    seeder.send(message::Unchoke{});
    run_for(15s);
    for (const std::uint32_t piece : {1, 2, 0}) {
        seeder.send(message::Have{piece});
        for (int chunks = 0; chunks < 2; ++chunks) {
            const auto [index, offset, length] = next<message::Request>(seeder);
            const ChunkInfo chunk = content->info->lengths.find_chunk(index, offset, length).value();
            seeder.send(message::Piece{index, offset, content->block(chunk)});
        }
        if (piece == 0) break;  // the last
        EXPECT_EQ(next<message::Have>(seeder).piece, piece);
    }
    EXPECT_TRUE(completes_within(1s));
}

TEST_F(Peers, TellsAlsoANewcomerWhatArrives) {
    create(show);
    start();
    test::ScriptedPeer newcomer = connect_and_shake_hands();  // without a piece there is no bitfield to send
    connect_seeder();
    ASSERT_TRUE(completes_within(1s));
    const auto is_have = [](const std::string& text) { return text.starts_with("Have"); };
    EXPECT_EQ(std::ranges::count_if(newcomer.read_all(), is_have), 62);
}

TEST_F(Peers, ServesBlocksAndMetadataEvenUnderATinyLimit) {
    options.upload_limit = 10'000;
    create_with_data(show);
    start();
    test::ScriptedPeer peer = connect_and_shake_hands();
    EXPECT_EQ(next<message::ExtendedHandshake>(peer).metadata_size, content->info->bytes.size());
    EXPECT_EQ(Bitfield::from_bytes(next<message::Bitfield>(peer).bytes).count(0, 64), 62U);

    peer.send(message::ExtendedHandshake{.ids = message::our_extension_ids});
    peer.send(message::MetadataRequest{0});
    EXPECT_TRUE(std::ranges::equal(next<message::MetadataData>(peer).data, content->info->bytes));

    const auto began = net::now();
    for (const std::uint32_t index : {2, 3, 0}) {  // the second file begins in the middle one
        const ChunkInfo chunk = content->info->lengths.chunk(45, index);
        peer.send(message::Request{chunk.piece_index, chunk.offset, chunk.size});
        const auto piece = next<message::Piece>(peer);
        Bytes block(piece.first.begin(), piece.first.end());
        block.insert(block.end(), piece.second.begin(), piece.second.end());
        EXPECT_TRUE(std::ranges::equal(block, content->block(chunk)));
    }
    EXPECT_GT(net::now() - began, 3s);
    run_for(1ms);
    EXPECT_EQ(torrent->torrent_stats_snapshot().uploaded_bytes, 3 * chunk_size);
}

// Behind the other's requests it would hear nothing for 20 s, and take us for dead.
TEST_F(Peers, TakeTurnsUnderAnUploadLimit) {
    options.upload_limit = 100'000;
    create_with_data(show);
    start();
    const test::ScriptedPeer greedy = connect_and_shake_hands();
    for (std::uint32_t block = 0; block < 128; ++block) {
        greedy.send(message::Request{block / 4, block % 4 * chunk_size, chunk_size});
    }
    run_for(1s);
    net::spawn(test::detail::keep_alive(greedy));
    const auto uploaded_blocks = [&] { return session->stats.uploaded_bytes / chunk_size; };
    const std::uint64_t before = uploaded_blocks();

    test::ScriptedPeer modest = connect_and_shake_hands();
    net::spawn(test::detail::keep_alive(modest));
    modest.send(message::Request{50, 0, chunk_size});
    EXPECT_EQ(next<message::Piece>(modest).piece, 50U);
    EXPECT_LE(uploaded_blocks() - before, 3U);
}

TEST_F(Peers, GivesNothingAwayWithUploadsOff) {
    options.upload_disabled = true;
    create_with_data(show);
    start({peer_address});
    test::ScriptedPeer peer = connect_and_shake_hands();
    run_for(1ms);
    peer.send(message::Request{0, 0, chunk_size});
    EXPECT_THAT(peer.read_all(), ElementsAre(testing::StartsWith("Extended"), "Unchoke"));
    EXPECT_EQ(session->connector->stats(ConnectionKind::utp, false).attempts, 0U);
}

TEST_F(Peers, KeepsToTheDownloadLimit) {
    options.download_limit = 1'000'000;
    create(show);
    start();
    connect_seeder();
    run_for(2s);
    const LiveStatsSnapshot live = torrent->torrent_stats_snapshot().live.value();
    EXPECT_NEAR(live.fetched_bytes, 3'000'000, 2 * chunk_size);
    // The speed is that of the last three seconds, and the first million came at once.
    EXPECT_NEAR(live.download_speed_mib, 1.43, 0.1);
    EXPECT_NEAR(live.time_remaining.value().count(), 667, 100);
}

TEST_F(Peers, RedialsWithABackOffAndGivesUpAfterADay) {
    net::Queue<Endpoint> queue;
    PeerTable table(session, queue.sender);
    table.add_peer_if_not_seen(peer_address);
    std::vector<net::Clock::duration> delays;
    while (queue.receiver.try_receive()) {
        const auto peer =
            table.mark_peer_connecting(peer_address, net::Queue<WriterRequest>().sender).value();
        if (const auto delay = table.mark_dead(*peer, {})) delays.push_back(*delay);
        table.requeue_if_dead(peer_address);
    }
    const net::Clock::duration bases[] = {10s, 60s, 360s, 2160s, 1h, 1h};
    for (std::size_t i = 0; i < std::size(bases); ++i) EXPECT_EQ(delays.at(i) / bases[i], 1) << i;
    EXPECT_NEAR(std::reduce(delays.begin(), delays.end()) / 1.0h, 23, 1);
    EXPECT_EQ(table.counts(), PeerCounts{.seen = 1});
}

TEST_F(Peers, RedialsOneThatWasNeverThereEachMinuteForAReaderUnlessManyWait) {
    net::Queue<Endpoint> queue;
    PeerTable table(session, queue.sender);
    table.add_peer_if_not_seen(peer_address);
    const auto redial = [&] {
        const auto peer =
            table.mark_peer_connecting(peer_address, net::Queue<WriterRequest>().sender).value();
        const auto delay = table.mark_dead(*peer, {.reader_is_stranded = true});
        table.requeue_if_dead(peer_address);
        table.on_dequeued();
        return delay.value();
    };
    for (int i = 0; i < 1000; ++i) ASSERT_LE(redial(), 1min) << i;
    for (std::uint16_t port = 1; port <= 256; ++port) table.add_peer_if_not_seen({{10, 0, 0, 9}, port});
    for (int i = 0; i < 4; ++i) redial();
    EXPECT_GE(redial(), 1h);
}

TEST_F(Peers, DialsADesertedSwarmNoFasterTheLargerItIs) {
    net::Queue<Endpoint> queue;
    PeerTable table(session, queue.sender);
    net::Clock::duration delay{};
    for (int round = 0; round < 3; ++round) {
        for (std::uint16_t port = 1; port <= 2560; ++port) {
            const Endpoint address{{10, 0, 0, 9}, port};
            table.add_peer_if_not_seen(address);
            table.requeue_if_dead(address);
            table.on_dequeued();
            const auto peer = table.mark_peer_connecting(address, net::Queue<WriterRequest>().sender).value();
            delay = table.mark_dead(*peer, {.reader_is_stranded = true}).value();
        }
    }
    EXPECT_GE(delay, 6min);
}

TEST_F(Peers, DoesNotPressThoseThatTurnAReaderAwayWhileAnotherIsConnected) {
    net::Queue<Endpoint> queue;
    PeerTable table(session, queue.sender);
    const auto connect_to = [&](const Endpoint& address) {
        table.add_peer_if_not_seen(address);
        const auto peer = table.mark_peer_connecting(address, net::Queue<WriterRequest>().sender).value();
        ++peer->counters().outgoing_connections;
        table.mark_peer_live(*peer, ConnectionKind::tcp);
        return peer;
    };
    const auto time_for_redials = [&](std::uint64_t fetched_bytes) {
        net::Clock::duration time{};
        for (int i = 0; i < 30; ++i) {
            const auto peer = connect_to(peer_address);
            peer->counters().fetched_bytes = fetched_bytes;
            time += table.mark_dead(*peer, {.hung_up = true, .reader_is_stranded = true}).value();
            table.requeue_if_dead(peer_address);
        }
        return time;
    };
    const auto busy = connect_to({peer_address.address, 1});
    EXPECT_GE(time_for_redials(0), 15min);
    EXPECT_LE(time_for_redials(1), 10min);
}

TEST_F(Peers, TellsWhenNobodySendsToAReaderAnyMore) {
    create(show);
    start();
    const test::ScriptedPeer busy = connect_and_shake_hands();  // it never unchokes us
    connect_seeder({.time_per_block = 100ms});
    const auto seeder = our_end.lock();
    const auto stream = within(1s, torrent->open_torrent_file_stream(0)).value();
    run_for(1s);
    const auto stranded = net::spawn(torrent->wait_until_stranded());
    run_for(1s);
    EXPECT_FALSE(stranded.is_finished());
    seeder->close();
    run_for(1s);
    EXPECT_TRUE(stranded.is_finished());
}

// Clients choose anew whom they serve only among those who are there.
TEST_F(Peers, StaysWithThoseThatHaveNothingToSay) {
    create(show);
    start();
    const Bytes all(content->info->lengths.bitfield_bytes(), 0xff);
    const Bytes none(all.size());
    const test::ScriptedPeer busy = connect_and_shake_hands();
    busy.send(message::Bitfield{all});
    const test::ScriptedPeer poor = connect_and_shake_hands();
    poor.send(message::Bitfield{none});
    poor.send(message::Unchoke{});
    for (int i = 0; i < 3; ++i) {
        run_for(2min);  // BEP 3: "Keepalives are generally sent once every two minutes"
        EXPECT_EQ(peer_counts().live, 2U);
        busy.send(message::KeepAlive{});
        poor.send(message::KeepAlive{});
    }
    poor.send(message::Have{0});  // and then it is silent although we ask for that piece
    run_for(25s);
    EXPECT_EQ(peer_counts().live, 1U);
}

TEST_F(Peers, LetsOnlyAsManySilentPeersGoAsOthersNeedPlaces) {
    options.live_peer_limit = 8;  // half of them for peers that may be silent
    create(show);
    start();
    std::vector<test::ScriptedPeer> silent;
    for (int i = 0; i < 4; ++i) {
        silent.push_back(connect_and_shake_hands());
        run_for(3s);
    }
    run_for(30s);
    EXPECT_GE(peer_counts().live, 2U);
}

TEST_F(Peers, LeavesSilentPeersOnceThereIsNothingToShare) {
    options.upload_disabled = true;
    create_with_data(show);
    start();
    const test::ScriptedPeer leecher = connect_and_shake_hands();
    run_for(30s);
    EXPECT_EQ(peer_counts().live, 0U);
}

TEST_F(Peers, DialsADeadPeerAgain) {
    create(show);
    start({peer_address});
    transport->next_far_end()->close();  // the first time, it is dialled again at once
    transport->next_far_end()->close();
    const auto died = net::now();
    answer_as_seeder();
    EXPECT_EQ((net::now() - died) / 10s, 1);
    EXPECT_TRUE(completes_within(1s));
}

TEST_F(Peers, DialsOnlyWhatTheSessionAllows) {
    const IpAddress blocked(10, 6, 6, 6);
    session->peer_filter.blocklist = IpRangeSet({{blocked, blocked}});
    session->ipv4_only = true;
    create(show);
    start({{blocked.as_mapped(), 1},
           {blocked, 1},
           {peer_address.address, 0},
           *Endpoint::parse("[fd00::1]:1"),
           {peer_address.address.as_mapped(), peer_address.port},
           peer_address});
    run_for(1s);
    EXPECT_EQ(peer_counts(), (PeerCounts{.queued = 3, .connecting = 1, .seen = 4}));
    EXPECT_EQ(session->stats.blocked_outgoing_count, 1U);
}

TEST_F(Peers, AdmitsEachAddressOnceAndUpToTheLimit) {
    options.live_peer_limit = 2;
    create(show);
    start();
    const auto first = connect(peer_address);
    const auto again = connect(Endpoint{peer_address.address.as_mapped(), peer_address.port});
    EXPECT_EQ(admission, AdmissionOutcome::already_active);
    const auto second = connect();
    EXPECT_EQ(admission, AdmissionOutcome::admitted);
    const auto third = connect();
    EXPECT_EQ(admission, AdmissionOutcome::limit_reached);
    EXPECT_EQ(peer_counts(), (PeerCounts{.live = 2, .live_by_kind = {2, 0, 0}, .seen = 2}));
    EXPECT_EQ(session->stats.peers.get(), (PeerCounts{.live = 2, .live_by_kind = {2, 0, 0}}));
}

TEST_F(Peers, CallsAnIncomingSeederBackAtItsPortWhenAFileIsSelected) {
    create(show, std::vector<std::size_t>());
    start();
    test::ScriptedPeer seeder = connect_and_shake_hands();
    const Bytes all(8, 0xff);
    seeder.send(message::ExtendedHandshake{.port = 7000});
    seeder.send(message::Bitfield{all});
    seeder.read_all();
    EXPECT_EQ(peer_counts().not_needed, 1U);

    ASSERT_OK(torrent->update_only_files({0, 1, 2}));
    answer_as_seeder();
    EXPECT_TRUE(completes_within(1s));
}

TEST_F(Peers, ExchangesPeersUnlessTheTorrentIsPrivate) {
    for (const bool is_private : {false, true}) {
        content.reset();
        create({.is_private = is_private});
        start();
        test::ScriptedPeer peer = connect_and_shake_hands();
        peer.send(message::ExtendedHandshake{.ids = message::our_extension_ids, .port = 7000});
        peer.send(message::Pex{.added = {peer_address}, .dropped = {{peer_address.address, 1}}});
        run_for(9s);
        peer.send(message::KeepAlive{});
        EXPECT_EQ(peer_counts().seen, is_private ? 1U : 3U);
        const auto is_pex = [](const std::string& text) { return text.starts_with("Pex"); };
        EXPECT_EQ(std::ranges::count_if(peer.read_all(), is_pex), is_private ? 0 : 1);
    }
}

TEST(PexSender, SendsTheChangesOnceAMinuteInPortions) {
    const net::TestRuntime runtime;
    std::set<Endpoint> live;
    for (std::uint16_t port = 1; port <= 70; ++port) live.insert({{8, 0, 0, 1}, port});
    net::Queue<WriterRequest> writer;
    net::spawn(run_pex_sender(peer_address, writer.sender, [&] { return live; }));
    const auto began = net::now();
    const auto next_message = [&] {
        const auto pex = std::get<message::Pex>(std::get<Message>(*net::block_on(writer.receiver.receive())));
        return std::tuple((net::now() - began) / 1s, pex.added.size(), pex.dropped.size());
    };
    EXPECT_THAT(next_message(), testing::FieldsAre(10, 50U, 0U));
    EXPECT_THAT(next_message(), testing::FieldsAre(70, 20U, 0U));
    net::block_on(net::sleep_for(100s));
    live.erase(live.begin());
    EXPECT_THAT(next_message(), testing::FieldsAre(190, 0U, 1U));
}

}  // namespace
}  // namespace qv::engine
