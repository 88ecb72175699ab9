// KRPC, the DHT's protocol (BEP 5, with `want` and `nodes6` of BEP 32): one bencoded dictionary in each
// datagram.
#pragma once

#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/address.h"
#include "base/bytes.h"
#include "base/result.h"
#include "engine/primitives/id160.h"

namespace qv::dht {

enum class Family { v4, v6 };
inline Family family_of(const Endpoint& endpoint) {
    return endpoint.address.is_v4() ? Family::v4 : Family::v6;
}

struct WantedFamilies {
    bool v4 = false;
    bool v6 = false;

    static WantedFamilies only(Family family) { return {family == Family::v4, family == Family::v6}; }
    bool includes(Family family) const { return family == Family::v4 ? v4 : v6; }
    bool operator==(const WantedFamilies&) const = default;
};

struct Contact {
    Id160 id;
    Endpoint address;
    bool operator==(const Contact&) const = default;
};

// In every query and response, `id` is the sender's.
struct PingRequest {
    Id160 id;
    bool operator==(const PingRequest&) const = default;
};

struct FindNodeRequest {
    Id160 id;
    Id160 target;
    std::optional<WantedFamilies> want;
    bool operator==(const FindNodeRequest&) const = default;
};

struct GetPeersRequest {
    Id160 id;
    Id160 info_hash;
    std::optional<WantedFamilies> want;
    bool operator==(const GetPeersRequest&) const = default;
};

struct AnnouncePeer {
    Id160 id;
    std::uint8_t implied_port = 0;  // unless 0, the datagram's source port stands for `port`
    Id160 info_hash;
    std::uint16_t port = 0;
    std::string token;
    bool operator==(const AnnouncePeer&) const = default;
};

using Query = std::variant<PingRequest, FindNodeRequest, GetPeersRequest, AnnouncePeer>;

struct Response {
    Id160 id;
    std::optional<std::vector<Endpoint>> values;  // peers, of either family
    std::optional<std::vector<Contact>> nodes;    // IPv4 only
    std::optional<std::vector<Contact>> nodes6;   // IPv6 only
    std::optional<std::string> token;
    bool operator==(const Response&) const = default;
};

struct ErrorDescription {
    std::int32_t code = 0;
    std::string description;
    bool operator==(const ErrorDescription&) const = default;
};

// What a node that is alive sends back.
using Answer = std::variant<Response, ErrorDescription>;

using KrpcKind = std::variant<Query, Answer>;

struct Message {
    KrpcKind kind;
    std::string transaction_id;
    std::optional<std::string> version;
    std::optional<Endpoint> ip;  // the receiver's address as the sender sees it (BEP 42)
    bool operator==(const Message&) const = default;
};

// Unknown keys are skipped; a known one that is malformed refuses the whole datagram.
Result<Message> decode_message(ByteView datagram);
Bytes encode_message(const Message& message);

// For trace lines.
std::string describe(const Message& message);

}  // namespace qv::dht
