#include <gmock/gmock.h>

#include "engine/torrent/wire/codec.h"
#include "engine/torrent/wire/read_buf.h"
#include "net/runtime.h"
#include "net/test_runtime.h"
#include "tests/engine/torrent/memory_stream.h"
#include "tests/support/results.h"

namespace qv::engine {
namespace {

using namespace std::literals;
using test::failure_of;

std::string encoded(const Message& message, message::PeerExtensionIds ids = message::our_extension_ids) {
    Bytes bytes;
    EXPECT_OK(encode_message(message, ids, bytes));
    return std::string(ByteView(bytes).text());
}

std::string extension(char id, const std::string& body) {
    return "\0\0\0"s + static_cast<char>(body.size() + 2) + '\x14' + id + body;
}

template <class Content>
Content decoded(const std::string& bytes) {
    return std::get<Content>(std::get<Decoded>(decode_message(bytes).value()).message);
}

TEST(WireCodec, WritesTheBytesOfTheStandardsAndReadsThemHoweverTheyAreCut) {
    const Endpoint peer{{1, 2, 3, 4}, 0x4142};
    const std::pair<Message, std::string> cases[] = {
        {message::KeepAlive{}, "\0\0\0\0"s},
        {message::Choke{}, "\0\0\0\1\0"s},
        {message::Unchoke{}, "\0\0\0\1\1"s},
        {message::Interested{}, "\0\0\0\1\2"s},
        {message::NotInterested{}, "\0\0\0\1\3"s},
        {message::Have{258}, "\0\0\0\5\4\0\0\1\2"s},
        {message::Bitfield{"ab"}, "\0\0\0\3\5ab"s},
        {message::Request{1, 2, 3}, "\0\0\0\15\6\0\0\0\1\0\0\0\2\0\0\0\3"s},
        {message::Piece{1, 2, "x", "yz"}, "\0\0\0\14\7\0\0\0\1\0\0\0\2xyz"s},
        {message::Cancel{1, 2, 3}, "\0\0\0\15\10\0\0\0\1\0\0\0\2\0\0\0\3"s},
        {message::ExtendedHandshake{
             .ids = message::our_extension_ids, .client = "c", .metadata_size = 9, .your_ip = peer.address},
         extension(0, "d1:md11:ut_metadatai3e6:ut_pexi1ee13:metadata_sizei9e1:v1:c6:yourip4:\1\2\3\4e")},
        {message::MetadataRequest{7}, extension(3, "d8:msg_typei0e5:piecei7ee")},
        {message::MetadataData{7, 9, "data"}, extension(3, "d8:msg_typei1e5:piecei7e10:total_sizei9eedata")},
        {message::MetadataReject{7}, extension(3, "d8:msg_typei2e5:piecei7ee")},
        {message::Pex{{peer, Endpoint{IpAddress::any_v6(), 1}}, {}},
         extension(1, "d5:added6:\1\2\3\4AB7:dropped0:e")},
    };
    for (const auto& [message, bytes] : cases) {
        SCOPED_TRACE(describe(message));
        EXPECT_EQ(encoded(message), bytes);
        for (std::size_t cut = 0; cut < bytes.size(); ++cut) {
            const auto first = std::string_view(bytes).substr(0, cut);
            EXPECT_LE(std::get<NeedMore>(decode_message(first).value()).bytes, bytes.size() - cut);
            const auto step = decode_message(first, std::string_view(bytes).substr(cut)).value();
            if (std::holds_alternative<NeedContiguous>(step) && cut > 5 && bytes[4] != '\7') continue;
            EXPECT_EQ(encoded(std::get<Decoded>(step).message), bytes);
        }
    }
}

TEST(WireCodec, AddressesExtensionsByThePeersIds) {
    EXPECT_EQ(encoded(message::MetadataRequest{0}, {.ut_metadata = 9})[5], 9);
    Bytes bytes;
    EXPECT_EQ(failure_of(encode_message(message::Pex{}, {.ut_metadata = 9}, bytes)),
              "the peer has not announced ut_pex");
    EXPECT_TRUE(bytes.empty());
}

TEST(WireCodec, ToleratesOddOptionalFieldsButNotBrokenFrames) {
    const auto handshake = decoded<message::ExtendedHandshake>(
        extension(0, "d1:md11:ut_metadatai0e6:ut_pexi2ee1:pi65536e4:reqq1:x4:ipv43:abce"));
    EXPECT_EQ(handshake.ids.ut_pex, 2);
    EXPECT_FALSE(handshake.ids.ut_metadata || handshake.port || handshake.reqq || handshake.ipv4);

    const auto pex =
        decoded<message::Pex>(extension(1, "d5:added7:aaaabbc6:added618:" + std::string(18, 'x') + "e"));
    EXPECT_EQ(pex.added.size(), 2U);
    EXPECT_EQ(decoded<message::Unknown>("\0\0\0\3\11ab"s).id, 9);

    for (const std::string& broken : {"\0\0\0\2\0x"s, "\0\0\0\1\4"s, "\0\0\0\5\7abcd"s, "\0\0\0\1\24"s,
                                      extension(0, "d1:m"), extension(3, "d8:msg_typei0ee")}) {
        EXPECT_FALSE(decode_message(broken));
    }
}

class ReadBufTest : public testing::Test {
protected:
    ReadBufTest() { std::tie(ours, theirs) = test::connected_streams(); }
    Result<Message> read() { return net::block_on(buffer.read_message(*ours, 10s)); }
    std::string read_encoded() { return encoded(read().value()); }

    // Of `size` bytes with its prefix, none of which repeats soon.
    static std::string bitfield_message(std::size_t size) {
        std::string bits(size - 5, 0);
        for (std::size_t i = 0; i < bits.size(); ++i) bits[i] = static_cast<char>(i % 251);
        return encoded(message::Bitfield{bits});
    }

    net::TestRuntime runtime;
    std::shared_ptr<test::MemoryStream> ours, theirs;
    ReadBuf buffer;
};

TEST_F(ReadBufTest, KeepsWhatFollowsTheHandshakeAndTakesMessagesUpToItsSize) {
    const Handshake sent = Handshake::ours(Id160{{1}}, Id160{{2}});
    const auto bytes = sent.encode();
    theirs->send(ByteView(bytes).first(48));
    auto reading = net::spawn(buffer.read_handshake(*ours, 10s));
    net::block_on(net::sleep_for(9s));
    theirs->send(ByteView(bytes).subspan(48));
    theirs->send(bitfield_message(32768) + bitfield_message(32769));

    EXPECT_EQ(net::block_on(reading.result()).value().value().encode(), bytes);
    EXPECT_EQ(read_encoded(), bitfield_message(32768));
    EXPECT_EQ(failure_of(read()), "read buffer is full. need_additional_bytes=1");
}

TEST_F(ReadBufTest, TakesTheBitfieldOfALargeTorrentAndNoLonger) {
    buffer.allow_bitfield_of(100'000);
    const std::string have = encoded(message::Have{1});
    theirs->send(have + bitfield_message(100'005) + have + bitfield_message(100'006));

    EXPECT_EQ(read_encoded(), have);
    EXPECT_EQ(read_encoded(), bitfield_message(100'005));
    EXPECT_EQ(read_encoded(), have);
    EXPECT_EQ(failure_of(read()), "read buffer is full. need_additional_bytes=65535");
}

net::Task<> trickle(std::shared_ptr<test::MemoryStream> stream, std::string bytes) {
    for (const char byte : bytes) {
        co_await net::sleep_for(9s);
        stream->send(std::string(1, byte));
    }
}

TEST_F(ReadBufTest, TimesEachReadAndNotTheMessage) {
    net::spawn(trickle(theirs, encoded(message::Have{1})));
    EXPECT_EQ(describe(read().value()), "Have(1)");
    EXPECT_EQ(failure_of(read()), "timeout reading");
    theirs->close();
    EXPECT_EQ(failure_of(read()), "peer disconnected");
}

}  // namespace
}  // namespace qv::engine
