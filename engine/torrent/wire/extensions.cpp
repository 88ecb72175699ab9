#include "engine/torrent/wire/extensions.h"

#include <fmt/core.h>

#include <algorithm>

#include "engine/bencode/reader.h"
#include "engine/bencode/writer.h"
#include "engine/primitives/compact_address.h"

namespace qv::engine {
namespace {

using namespace message;

constexpr std::uint8_t handshake_id = 0;

// The "msg_type" of ut_metadata.
constexpr int metadata_request = 0;
constexpr int metadata_data = 1;
constexpr int metadata_reject = 2;

// --- Decoding -------------------------------------------------------------------------------------

// Clients disagree on the optional fields, and none of them is worth the connection.
template <class T>
std::optional<T> lenient(const bencode::Dictionary& dictionary, std::string_view key) {
    return dictionary.optional<T>(key).value_or(std::nullopt);
}

std::optional<std::uint8_t> extension_id(const bencode::Dictionary& ids, std::string_view name) {
    const auto id = lenient<std::uint8_t>(ids, name);
    return id == handshake_id ? std::nullopt : id;
}

template <std::size_t Size>
std::optional<IpAddress> address_field(const bencode::Dictionary& dictionary, std::string_view key) {
    const auto field = lenient<ByteView>(dictionary, key);
    if (!field || field->size() != Size) return std::nullopt;
    std::array<std::uint8_t, Size> bytes{};
    std::ranges::copy(*field, bytes.begin());
    return IpAddress(bytes);
}

Result<Message> decode_handshake(ByteView body) {
    QV_TRY(const auto fields, bencode::parse_dictionary(body));
    ExtendedHandshake handshake;
    if (const auto ids = lenient<bencode::Dictionary>(fields, "m")) {
        handshake.ids = {.ut_metadata = extension_id(*ids, "ut_metadata"),
                         .ut_pex = extension_id(*ids, "ut_pex")};
    }
    handshake.client = lenient<std::string_view>(fields, "v");
    handshake.port = lenient<std::uint16_t>(fields, "p");
    handshake.reqq = lenient<std::uint32_t>(fields, "reqq");
    handshake.metadata_size = lenient<std::uint32_t>(fields, "metadata_size");
    handshake.your_ip = address_field<4>(fields, "yourip");
    if (!handshake.your_ip) handshake.your_ip = address_field<16>(fields, "yourip");
    handshake.ipv4 = address_field<4>(fields, "ipv4");
    handshake.ipv6 = address_field<16>(fields, "ipv6");
    return handshake;
}

Result<Message> decode_metadata(ByteView body) {
    QV_TRY(const auto head, bencode::parse_prefix(body));
    QV_TRY(const auto fields, head.as<bencode::Dictionary>());
    QV_TRY(const auto type, fields.required<std::int64_t>("msg_type"));
    if (type < metadata_request || type > metadata_reject) return Unknown{extended_message_id};
    QV_TRY(const auto piece, fields.required<std::uint32_t>("piece"));
    if (type == metadata_request) return MetadataRequest{piece};
    if (type == metadata_reject) return MetadataReject{piece};
    return MetadataData{.piece = piece,
                        .total_size = lenient<std::uint32_t>(fields, "total_size").value_or(0),
                        .data = body.subspan(head.raw().size())};
}

std::vector<Endpoint> peer_list(const bencode::Dictionary& fields, std::string_view v4_key,
                                std::string_view v6_key) {
    auto peers =
        parse_compact_addresses(lenient<ByteView>(fields, v4_key).value_or(ByteView()), compact_v4_size);
    const auto v6 =
        parse_compact_addresses(lenient<ByteView>(fields, v6_key).value_or(ByteView()), compact_v6_size);
    peers.insert(peers.end(), v6.begin(), v6.end());
    return peers;
}

Result<Message> decode_pex(ByteView body) {
    QV_TRY(const auto fields, bencode::parse_dictionary(body));
    Pex pex;
    pex.added = peer_list(fields, "added", "added6");
    pex.dropped = peer_list(fields, "dropped", "dropped6");
    return pex;
}

// --- Encoding -------------------------------------------------------------------------------------

Result<Bytes> payload_for(std::optional<std::uint8_t> id, std::string_view extension,
                          const bencode::DictionaryWriter& fields, ByteView tail = ByteView()) {
    if (!id) return fail(fmt::format("the peer has not announced {}", extension), ErrorKind::unsupported);
    Bytes payload = fields.encode();
    payload.insert(payload.begin(), *id);
    payload.insert(payload.end(), tail.begin(), tail.end());
    return payload;
}

bencode::DictionaryWriter metadata_fields(int type, std::uint32_t piece) {
    return bencode::DictionaryWriter().set("msg_type", type).set("piece", piece);
}

Bytes compact_v4_peers(const std::vector<Endpoint>& peers) {
    Bytes bytes;
    for (const Endpoint& peer : peers) {
        if (peer.address.is_v4()) append_compact_address(bytes, peer);
    }
    return bytes;
}

}  // namespace

Result<Message> decode_extension(ByteView payload) {
    if (payload.empty()) return fail("an extension message has no id", ErrorKind::invalid_input);
    const ByteView body = payload.subspan(1);
    if (payload[0] == handshake_id) return decode_handshake(body);
    if (payload[0] == our_extension_ids.ut_metadata) return decode_metadata(body);
    if (payload[0] == our_extension_ids.ut_pex) return decode_pex(body);
    return Unknown{extended_message_id};
}

Result<Bytes> encode_extension(const ExtendedHandshake& handshake, PeerExtensionIds /*receiver*/) {
    bencode::DictionaryWriter ids;
    if (handshake.ids.ut_metadata) ids.set("ut_metadata", *handshake.ids.ut_metadata);
    if (handshake.ids.ut_pex) ids.set("ut_pex", *handshake.ids.ut_pex);
    bencode::DictionaryWriter fields;
    fields.set("m", ids);
    if (handshake.client) fields.set("v", *handshake.client);
    if (handshake.port) fields.set("p", *handshake.port);
    if (handshake.reqq) fields.set("reqq", *handshake.reqq);
    if (handshake.metadata_size) fields.set("metadata_size", *handshake.metadata_size);
    if (handshake.your_ip) fields.set("yourip", handshake.your_ip->bytes());
    if (handshake.ipv4) fields.set("ipv4", handshake.ipv4->bytes());
    if (handshake.ipv6) fields.set("ipv6", handshake.ipv6->bytes());
    return payload_for(handshake_id, "", fields);
}

Result<Bytes> encode_extension(const MetadataRequest& request, PeerExtensionIds receiver) {
    return payload_for(receiver.ut_metadata, "ut_metadata", metadata_fields(metadata_request, request.piece));
}

Result<Bytes> encode_extension(const MetadataData& data, PeerExtensionIds receiver) {
    return payload_for(receiver.ut_metadata, "ut_metadata",
                       metadata_fields(metadata_data, data.piece).set("total_size", data.total_size),
                       data.data);
}

Result<Bytes> encode_extension(const MetadataReject& reject, PeerExtensionIds receiver) {
    return payload_for(receiver.ut_metadata, "ut_metadata", metadata_fields(metadata_reject, reject.piece));
}

Result<Bytes> encode_extension(const Pex& pex, PeerExtensionIds receiver) {
    bencode::DictionaryWriter fields;
    fields.set("added", compact_v4_peers(pex.added)).set("dropped", compact_v4_peers(pex.dropped));
    return payload_for(receiver.ut_pex, "ut_pex", fields);
}

}  // namespace qv::engine
