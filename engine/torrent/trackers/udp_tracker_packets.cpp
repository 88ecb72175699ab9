#include "engine/torrent/trackers/udp_tracker_packets.h"

#include "base/big_endian.h"
#include "engine/primitives/compact_address.h"

namespace qv::engine::udp_tracker {
namespace {

enum class Action : std::uint32_t { connect = 0, announce = 1, error = 3 };

constexpr std::uint64_t protocol_id = 0x41727101980;
constexpr std::size_t response_header_size = 8;   // action, transaction id
constexpr std::size_t announce_counts_size = 12;  // interval, leechers, seeders
constexpr std::uint8_t url_data_option = 2;
constexpr std::size_t max_option_size = 255;

Bytes request_header(std::uint64_t connection_id, Action action, std::uint32_t transaction_id) {
    Bytes packet;
    append_big_endian<std::uint64_t>(packet, connection_id);
    append_big_endian<std::uint32_t>(packet, std::to_underlying(action));
    append_big_endian<std::uint32_t>(packet, transaction_id);
    return packet;
}

void append(Bytes& packet, ByteView bytes) { packet.insert(packet.end(), bytes.begin(), bytes.end()); }

Result<ByteView> response_body(ByteView response, Action expected, std::size_t min_size) {
    if (response.size() < response_header_size) return fail("response too short", ErrorKind::invalid_input);
    const Action action{read_big_endian<std::uint32_t>(response)};
    const ByteView body = response.subspan(response_header_size);
    if (action == Action::error) return fail(tracker_refusal(body.text()));
    if (action != expected) return fail("response to another action", ErrorKind::invalid_input);
    if (body.size() < min_size) return fail("response too short", ErrorKind::invalid_input);
    return body;
}

}  // namespace

Bytes encode_connect(std::uint32_t transaction_id) {
    return request_header(protocol_id, Action::connect, transaction_id);
}

Bytes encode_announce(std::uint64_t connection_id, std::uint32_t transaction_id,
                      const AnnounceRequest& request, std::string_view url_data) {
    Bytes packet = request_header(connection_id, Action::announce, transaction_id);
    append(packet, request.info_hash.bytes);
    append(packet, request.peer_id.bytes);
    append_big_endian<std::uint64_t>(packet, request.downloaded);
    append_big_endian<std::uint64_t>(packet, request.left);
    append_big_endian<std::uint64_t>(packet, request.uploaded);
    append_big_endian<std::uint32_t>(packet, std::to_underlying(request.event));
    append_big_endian<std::uint32_t>(packet, 0);  // our address: the one that the datagram comes from
    append_big_endian<std::uint32_t>(packet, request.key);
    append_big_endian<std::uint32_t>(packet, wanted_peer_count);
    append_big_endian<std::uint16_t>(packet, request.port);
    while (!url_data.empty()) {
        const std::string_view part = url_data.substr(0, max_option_size);
        packet.push_back(url_data_option);
        packet.push_back(static_cast<std::uint8_t>(part.size()));
        append(packet, part);
        url_data.remove_prefix(part.size());
    }
    return packet;
}

std::optional<std::uint32_t> transaction_id_of(ByteView response) {
    if (response.size() < response_header_size) return std::nullopt;
    return read_big_endian<std::uint32_t>(response.subspan(sizeof(Action)));
}

Result<std::uint64_t> parse_connect_response(ByteView response) {
    QV_TRY(const ByteView body, response_body(response, Action::connect, sizeof(std::uint64_t)));
    return read_big_endian<std::uint64_t>(body);
}

Result<AnnounceResponse> parse_announce_response(ByteView response, bool over_ipv6) {
    QV_TRY(const ByteView body, response_body(response, Action::announce, announce_counts_size));
    auto peers = parse_compact_addresses(body.subspan(announce_counts_size),
                                         over_ipv6 ? compact_v6_size : compact_v4_size);
    std::erase_if(peers, [](const Endpoint& peer) { return peer.port == 0; });
    return AnnounceResponse{std::chrono::seconds(read_big_endian<std::uint32_t>(body)), std::move(peers)};
}

}  // namespace qv::engine::udp_tracker
