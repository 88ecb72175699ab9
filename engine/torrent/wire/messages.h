// The messages of the peer wire: BEP 3, the extension protocol (BEP 10), ut_metadata (BEP 9) and ut_pex
// (BEP 11). codec.h turns them into bytes and back.
//
// The ByteViews of a received message point into the connection's receive buffer and last until its next
// read.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/address.h"
#include "base/bytes.h"

namespace qv::engine {

namespace message {

struct KeepAlive {};
struct Choke {};
struct Unchoke {};
struct Interested {};
struct NotInterested {};

struct Have {
    std::uint32_t piece = 0;
};

struct Bitfield {
    ByteView bytes;
};

struct Request {
    std::uint32_t piece = 0;
    std::uint32_t offset = 0;
    std::uint32_t length = 0;
};

struct Cancel {
    std::uint32_t piece = 0;
    std::uint32_t offset = 0;
    std::uint32_t length = 0;
};

// One block. It lies in two parts where the receive buffer wraps.
struct Piece {
    std::uint32_t piece = 0;
    std::uint32_t offset = 0;
    ByteView first;
    ByteView second;

    std::uint32_t length() const { return static_cast<std::uint32_t>(first.size() + second.size()); }
};

// The ids under which one side wants to receive extension messages. The id 0 turns an extension off and
// reads as nothing.
struct PeerExtensionIds {
    std::optional<std::uint8_t> ut_metadata;
    std::optional<std::uint8_t> ut_pex;
};
inline constexpr PeerExtensionIds our_extension_ids{.ut_metadata = 3, .ut_pex = 1};

// A value of the wrong type or out of range reads as nothing.
struct ExtendedHandshake {
    PeerExtensionIds ids;               // "m"
    std::optional<std::string> client;  // "v"; any bytes
    std::optional<std::uint16_t> port;  // "p": where the sender listens
    std::optional<std::uint32_t> reqq;  // how many open requests the sender accepts
    std::optional<std::uint32_t> metadata_size;
    std::optional<IpAddress> your_ip;
    std::optional<IpAddress> ipv4;
    std::optional<IpAddress> ipv6;
};

inline constexpr std::uint32_t metadata_piece_size = 16384;

struct MetadataRequest {
    std::uint32_t piece = 0;
};

struct MetadataData {
    std::uint32_t piece = 0;
    std::uint32_t total_size = 0;
    ByteView data;
    std::shared_ptr<const void> owner;  // keeps `data` alive while the message waits to be sent
};

struct MetadataReject {
    std::uint32_t piece = 0;
};

// Received lists hold the IPv4 peers, then the IPv6 peers. Only IPv4 peers are sent.
struct Pex {
    std::vector<Endpoint> added;
    std::vector<Endpoint> dropped;
};

// Well framed, but of a kind that we never announced. Its payload is skipped.
struct Unknown {
    std::uint8_t id = 0;
};

}  // namespace message

using Message =
    std::variant<message::KeepAlive, message::Choke, message::Unchoke, message::Interested,
                 message::NotInterested, message::Have, message::Bitfield, message::Request, message::Cancel,
                 message::Piece, message::ExtendedHandshake, message::MetadataRequest, message::MetadataData,
                 message::MetadataReject, message::Pex, message::Unknown>;

// For logs and errors: "Request(piece=3, offset=0, length=16384)".
std::string describe(const Message& message);

}  // namespace qv::engine
