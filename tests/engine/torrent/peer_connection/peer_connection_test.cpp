#include "engine/torrent/peer_connection/peer_connection.h"

#include <gmock/gmock.h>

#include <atomic>

#include "engine/torrent/peer_connection/metadata_fetch.h"
#include "net/test_runtime.h"
#include "tests/engine/torrent/peer_connection/scripted_peer.h"
#include "tests/support/results.h"
#include "tests/support/test_torrent.h"

namespace qv::engine {
namespace {

using namespace std::literals;
using test::failure_of;
using testing::ElementsAre;
using testing::StartsWith;

const test::TestTorrent& torrent() {
    static const test::TestTorrent built({.length = 40 * chunk_size + 5, .piece_length = chunk_size});
    return built;
}
ChunkInfo chunk_of(std::uint32_t piece) { return torrent().info->lengths.chunk(piece, 0); }

struct RecordingHandler final : PeerConnectionHandler {
    Result<> on_handshake(const Handshake& /*handshake*/, ConnectionKind /*kind*/) override { return {}; }
    std::optional<std::uint32_t> metadata_size() const override { return 77; }
    std::size_t max_bitfield_bytes() const override { return 100'000; }
    Result<std::optional<Bytes>> bitfield_to_send() override { return bitfield; }
    bool should_send_have(std::uint32_t piece) override { return piece % 2 == 0; }
    void on_uploaded_bytes(std::uint32_t bytes) override { uploaded += bytes; }
    Result<> on_extended_handshake(const message::ExtendedHandshake& /*handshake*/) override { return {}; }
    Result<std::optional<ChunkInfo>> on_received_piece(const message::Piece& piece) override {
        return torrent().info->lengths.find_chunk(piece.piece, piece.offset, piece.length());
    }
    bool may_be_silent() const override { return choked; }
    Result<> on_message(const Message& message) override {
        if (std::holds_alternative<message::Unchoke>(message)) choked = false;
        received.push_back(describe(message) + " after " + std::to_string(stored_blocks));
        return {};
    }
    Result<> on_chunk_received(const ChunkInfo& chunk, ByteView block) override {
        if (chunk.piece_index == bad_piece) return fail("disk full");
        stored.insert(stored.end(), block.begin(), block.end());
        ++stored_blocks;
        return {};
    }
    Result<> read_chunk_for_upload(const ChunkInfo& chunk, std::span<std::uint8_t> block) override {
        if (chunk.piece_index == bad_piece) return fail("disk gone");
        std::ranges::copy(torrent().block(chunk), block.begin());
        return {};
    }

    std::optional<Bytes> bitfield;
    std::optional<std::uint32_t> bad_piece;
    std::vector<std::string> received;
    bool choked = false;
    Bytes stored;
    std::atomic<int> stored_blocks = 0;
    std::size_t uploaded = 0;
};

class PeerConnectionTest : public testing::Test {
protected:
    PeerConnectionTest() { std::tie(ours, peer.stream) = test::connected_streams(); }

    void start() {
        running = net::spawn(run_incoming_connection(connection, {.stream = ours, .handshake = theirs},
                                                     std::move(writer.receiver), haves.listen()));
    }
    std::string end() {
        const std::string reason = failure_of(test::result_of(*running));
        ours->close();
        return reason;
    }
    std::vector<std::string> sent() {
        peer.read_handshake();
        return peer.read_all();
    }
    void send_blocks(std::uint32_t begin, std::uint32_t end) const {
        for (std::uint32_t i = begin; i < end; ++i)
            peer.send(message::Piece{i, 0, torrent().block(chunk_of(i))});
    }

    net::TestRuntime runtime;
    const std::shared_ptr<RecordingHandler> handler = std::make_shared<RecordingHandler>();
    PeerConnection connection{
        test::peer_address, torrent().info->info_hash, test::our_id, "us 1.0", {}, handler};
    Handshake theirs{.info_hash = connection.info_hash, .peer_id = test::their_id};
    std::shared_ptr<test::MemoryStream> ours;
    test::ScriptedPeer peer{nullptr};
    net::Queue<WriterRequest> writer;
    net::Broadcast<std::uint32_t> haves{16};
    std::optional<net::JoinHandle<Result<>>> running;
};

TEST_F(PeerConnectionTest, OpensInOrderAndExchangesTheBitfieldsOfALargeTorrent) {
    theirs = Handshake::ours(connection.info_hash, test::their_id);
    handler->bitfield = Bytes(100'000, 0xff);
    peer.buffer.allow_bitfield_of(100'000);
    peer.send(message::Bitfield{*handler->bitfield});
    start();

    EXPECT_EQ(end(), "timeout reading");
    EXPECT_THAT(handler->received, ElementsAre("Bitfield(100000 bytes) after 0"));
    EXPECT_THAT(sent(),
                ElementsAre("ExtendedHandshake(v=\"us 1.0\", ut_metadata=Some(3), ut_pex=Some(1), reqq=None, "
                            "metadata_size=Some(77))",
                            "Bitfield(100000 bytes)", "Unchoke"));
}

TEST_F(PeerConnectionTest, AnnouncesWantedPiecesAndKeepsTheConnectionAlive) {
    connection.options.read_write_timeout = 250s;
    start();
    for (const std::uint32_t piece : {1, 2, 3, 4}) haves.send(piece);
    EXPECT_EQ(end(), "timeout reading");
    EXPECT_THAT(sent(), ElementsAre("Unchoke", "Have(2)", "Have(4)", "KeepAlive", "KeepAlive"));
}

TEST_F(PeerConnectionTest, WaitsForItsTurnAtASilentPeer) {
    handler->choked = true;
    start();
    net::block_on(net::sleep_for(50s));
    peer.send(message::Unchoke{});
    const auto unchoked = net::now();
    EXPECT_EQ(end(), "timeout reading");
    EXPECT_THAT(handler->received, ElementsAre("Unchoke after 0"));
    EXPECT_EQ(net::now() - unchoked, 10s);
}

TEST_F(PeerConnectionTest, SendsWaitingRequestsInOneWriteUpToADisconnect) {
    for (std::uint32_t i = 0; i < 100; ++i) writer.sender.push(message::Request{i, 0, chunk_size});
    writer.sender.push(Disconnect{Error("enough")});
    writer.sender.push(message::Interested{});
    start();
    EXPECT_EQ(end(), "disconnecting peer, reason: enough");
    EXPECT_EQ(sent().size(), 101U);
    EXPECT_EQ(ours->writes, 2);  // with the handshake
}

TEST_F(PeerConnectionTest, UploadsBlocksAndCountsThem) {
    for (std::uint32_t i = 0; i <= 40; ++i) writer.sender.push(ReadChunkRequest{chunk_of(i)});
    start();
    peer.read_handshake();
    EXPECT_EQ(describe(peer.read()), "Unchoke");
    Bytes content;
    for (std::uint32_t i = 0; i <= 40; ++i) {
        const auto block = std::get<message::Piece>(peer.read());
        EXPECT_EQ(block.piece, i);
        for (const ByteView part : {block.first, block.second})
            content.insert(content.end(), part.begin(), part.end());
    }
    EXPECT_EQ(content, torrent().content);

    handler->bad_piece = 0;
    writer.sender.push(ReadChunkRequest{chunk_of(0)});
    EXPECT_EQ(end(), "error reading chunk: disk gone");
    EXPECT_THAT(peer.read_all(), testing::IsEmpty());
    EXPECT_EQ(handler->uploaded, content.size());
}

TEST_F(PeerConnectionTest, StoresAllBlocksBeforeAChokeAndBeforeItEnds) {
    send_blocks(0, 21);
    peer.send(message::Choke{});
    peer.send(message::Piece{99, 0, "dropped by the handler"});
    send_blocks(21, 41);
    peer.stream->close();
    start();

    EXPECT_EQ(end(), "peer disconnected");
    EXPECT_THAT(handler->received, ElementsAre("Choke after 21"));
    EXPECT_EQ(handler->stored, torrent().content);
}

TEST_F(PeerConnectionTest, StopsReadingWhileTheDiskIsBusy) {
    std::optional busy = connection.disk_permits.try_acquire();
    send_blocks(0, 41);
    start();
    net::block_on(net::sleep_for(1min));
    EXPECT_GT(ours->unread(), 25 * chunk_size);

    busy.reset();
    EXPECT_EQ(end(), "timeout reading");
    EXPECT_EQ(handler->stored, torrent().content);
}

TEST_F(PeerConnectionTest, EndsAtTheFirstBlockThatCannotBeStored) {
    handler->bad_piece = 3;
    send_blocks(0, 41);
    start();
    EXPECT_EQ(end(),
              "on_received_piece: error processing received chunk " + chunk_of(3).text() + ": disk full");
    EXPECT_EQ(handler->stored_blocks, 3);
}

TEST_F(PeerConnectionTest, EndsWhenThePeerStopsReading) {
    connection.options.keep_alive_interval = 1s;
    start();
    peer.read_handshake();
    ours->stalled = true;
    net::block_on(net::sleep_for(5s));
    peer.send(message::KeepAlive{});
    EXPECT_EQ(end(), "timeout writing");
}

TEST_F(PeerConnectionTest, EndsWhenThePeerFloodsItWithRequests) {
    for (int i = 0; i < 20'000; ++i) peer.send(message::Request{0, 0, chunk_size});
    start();
    EXPECT_EQ(end(), "the peer has too many open requests");
}

TEST_F(PeerConnectionTest, EndsWithItsWriterQueue) {
    start();
    { const auto last = std::move(writer.sender); }
    EXPECT_EQ(end(), "torrent is not live");
}

// --- The metadata fetch ---------------------------------------------------------------------------

class MetadataFetchTest : public testing::Test {
protected:
    // The outcome of a fetch from a peer that sends this handshake and these messages.
    Result<Bytes> fetch(const Handshake& handshake, const std::vector<Message>& messages) {
        const auto transport = std::make_shared<test::MemoryTransport>();
        const auto fetching = net::spawn(fetch_metadata_from_peer(
            {info_hash, test::our_id, "us", {}, test::connector_over(transport)}, test::peer_address));
        test::ScriptedPeer peer(transport->next_far_end());
        peer.read_handshake();
        peer.stream->send(handshake.encode());
        for (const Message& message : messages) {
            peer.send(message);
            net::block_on(net::sleep_for(1ms));
        }
        sent = peer.read_all();
        return test::result_of(fetching);
    }
    std::string failure(const Handshake& handshake, const std::vector<Message>& messages) {
        const Error error = fetch(handshake, messages).error();
        EXPECT_EQ(error.text(), "error reading metainfo from 10.0.0.7:6881");
        return error.cause()->message();
    }
    static Message offer(std::uint32_t size) {
        return message::ExtendedHandshake{.ids = message::our_extension_ids, .metadata_size = size};
    }
    static Message piece(std::uint32_t index, ByteView data) {
        return message::MetadataData{index, 16385, data};
    }

    net::TestRuntime runtime;
    const std::string dictionary = "d1:a16374:" + std::string(16374, 'x') + "e";
    const std::string_view head = std::string_view(dictionary).substr(0, 16384);
    const Id160 info_hash{sha1(dictionary)};
    const Handshake theirs = Handshake::ours(info_hash, test::their_id);
    std::vector<std::string> sent;
};

TEST_F(MetadataFetchTest, AssemblesPiecesInAnyOrder) {
    const Bytes large_bitfield(200'000);
    const auto fetched = fetch(theirs, {piece(1, "early"), message::Bitfield{large_bitfield}, offer(16385),
                                        piece(1, "e"), piece(0, head)});
    ASSERT_OK(fetched);
    EXPECT_EQ(ByteView(*fetched).text(), dictionary);
    EXPECT_THAT(sent, ElementsAre(StartsWith("ExtendedHandshake"), "Unchoke", "Unchoke", "Interested",
                                  "MetadataRequest(0)", "MetadataRequest(1)"));
}

TEST_F(MetadataFetchTest, GivesUpOnAPeerThatCannotHelpOrLies) {
    EXPECT_EQ(failure(Handshake::ours(Id160(), test::their_id), {}), "wrong info hash");
    EXPECT_EQ(failure(Handshake::ours(info_hash, test::our_id), {}), "connecting to ourselves");
    EXPECT_THAT(failure({.info_hash = info_hash}, {}),
                StartsWith("this peer does not support extended handshaking"));

    const std::pair<std::vector<Message>, std::string> cases[] = {
        {{message::ExtendedHandshake{}}, "peer does not have metadata_size"},
        {{message::ExtendedHandshake{.metadata_size = 1}}, "peer does not support ut_metadata"},
        {{offer(33'554'433)}, "metadata size 33554433 is too big"},
        {{offer(33'554'432), message::MetadataReject{0}}, "timeout reading"},
        {{offer(0), piece(0, "")}, "wrong index"},
        {{offer(16385), piece(1, "ee")}, "expected length of piece 1 to be 1, but got 2"},
        {{offer(16385), piece(0, head), piece(0, head)}, "already received piece 0"},
        {{offer(16385), piece(0, head), piece(1, "x")}, "info checksum invalid"},
        {std::vector(9, offer(1)), "too many extended handshakes"},
    };
    for (const auto& [messages, reason] : cases) EXPECT_EQ(failure(theirs, messages), reason);
}

}  // namespace
}  // namespace qv::engine
