#include "engine/torrent/utp/packet.h"

#include <utility>

#include "base/big_endian.h"

namespace qv::engine::utp {

namespace {

constexpr std::uint8_t version = 1;
constexpr std::uint8_t no_extension = 0;
constexpr std::uint8_t selective_ack_extension = 1;
constexpr std::size_t extension_header_size = 2;  // the type of the next one, and its own length

}  // namespace

std::optional<Packet> parse_packet(ByteView datagram) {
    if (datagram.size() < header_size || (datagram[0] & 0x0f) != version) return std::nullopt;
    Packet packet{.type = static_cast<PacketType>(datagram[0] >> 4),
                  .connection_id = read_big_endian<std::uint16_t>(datagram.subspan(2)),
                  .timestamp = read_big_endian<std::uint32_t>(datagram.subspan(4)),
                  .timestamp_difference = read_big_endian<std::uint32_t>(datagram.subspan(8)),
                  .window_size = read_big_endian<std::uint32_t>(datagram.subspan(12)),
                  .seq_nr = read_big_endian<std::uint16_t>(datagram.subspan(16)),
                  .ack_nr = read_big_endian<std::uint16_t>(datagram.subspan(18))};
    if (packet.type > PacketType::syn) return std::nullopt;

    ByteView rest = datagram.subspan(header_size);
    for (std::uint8_t extension = datagram[1]; extension != no_extension;) {
        if (rest.size() < extension_header_size || rest.size() - extension_header_size < rest[1])
            return std::nullopt;
        const ByteView content = rest.subspan(extension_header_size, rest[1]);
        if (extension == selective_ack_extension) packet.selective_ack = content;
        extension = rest[0];
        rest = rest.subspan(extension_header_size + content.size());
    }
    packet.payload = rest;
    return packet;
}

void write_packet(const Packet& packet, Bytes& datagram) {
    datagram.clear();
    datagram.push_back(static_cast<std::uint8_t>(std::to_underlying(packet.type) << 4 | version));
    datagram.push_back(packet.selective_ack.empty() ? no_extension : selective_ack_extension);
    append_big_endian<std::uint16_t>(datagram, packet.connection_id);
    append_big_endian<std::uint32_t>(datagram, packet.timestamp);
    append_big_endian<std::uint32_t>(datagram, packet.timestamp_difference);
    append_big_endian<std::uint32_t>(datagram, packet.window_size);
    append_big_endian<std::uint16_t>(datagram, packet.seq_nr);
    append_big_endian<std::uint16_t>(datagram, packet.ack_nr);
    if (!packet.selective_ack.empty()) {
        datagram.push_back(no_extension);
        datagram.push_back(static_cast<std::uint8_t>(packet.selective_ack.size()));
        datagram.insert(datagram.end(), packet.selective_ack.begin(), packet.selective_ack.end());
    }
    datagram.insert(datagram.end(), packet.payload.begin(), packet.payload.end());
}

}  // namespace qv::engine::utp
