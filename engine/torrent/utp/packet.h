// The packets of uTP (BEP 29): a header of 20 bytes, a chain of extensions, the payload.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "base/bytes.h"

namespace qv::engine::utp {

using Duration = std::chrono::steady_clock::duration;
using TimePoint = std::chrono::steady_clock::time_point;

inline constexpr std::size_t header_size = 20;

// What we put into one packet: with its headers it fits the smallest MTU of IPv6 (1280), so that no path
// needs to be probed. Peers may send more.
inline constexpr std::size_t max_payload_size = 1232 - header_size;

// Sequence numbers count packets, not bytes, and wrap around.
using SequenceNumber = std::uint16_t;

// How far `to` lies after `from`; negative when it lies before.
inline int sequence_distance(SequenceNumber from, SequenceNumber to) {
    return static_cast<std::int16_t>(to - from);
}

enum class PacketType : std::uint8_t { data, fin, state, reset, syn };

// Its views refer to the datagram that it was read from.
struct Packet {
    PacketType type = PacketType::data;
    std::uint16_t connection_id = 0;
    std::uint32_t timestamp = 0;  // microseconds on the sender's clock
    std::uint32_t timestamp_difference =
        0;                          // the one-way delay that the sender saw last; 0 before it saw one
    std::uint32_t window_size = 0;  // the bytes that the sender can still take
    SequenceNumber seq_nr = 0;
    SequenceNumber ack_nr = 0;  // the last packet received in order
    // Which packets from ack_nr + 2 on were received, the lowest bit first. Whole words of 4 bytes.
    ByteView selective_ack;
    ByteView payload;
};

// Nothing for a datagram that is not uTP of version 1. Unknown extensions are skipped.
std::optional<Packet> parse_packet(ByteView datagram);

// Replaces the content of `datagram`.
void write_packet(const Packet& packet, Bytes& datagram);

}  // namespace qv::engine::utp
