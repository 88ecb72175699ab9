// The DNS messages (RFC 1035) that browsing by multicast DNS needs (RFC 6762, 6763).
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "base/address.h"
#include "base/bytes.h"

namespace qv::cast {

// Its labels, which may hold any bytes, dots included.
using DnsName = std::vector<std::string>;
// Names compare without regard to ASCII case.
bool same_name(const DnsName& a, const DnsName& b);

enum class DnsType : std::uint8_t { a = 1, ptr = 12, txt = 16, srv = 33 };

struct DnsQuestion {
    DnsName name;
    DnsType type = DnsType::ptr;
};

struct ServiceTarget {
    DnsName host;
    std::uint16_t port = 0;
    bool operator==(const ServiceTarget&) const = default;
};
struct TextEntries {
    std::vector<std::string> entries;  // "key=value"
    bool operator==(const TextEntries&) const = default;
};

struct DnsRecord {
    DnsName name;
    DnsType type = DnsType::a;
    bool cache_flush = false;  // it replaces the older records of its name and type
    std::uint32_t ttl = 0;     // in seconds; 0 says goodbye
    std::variant<IpAddress, DnsName, TextEntries, ServiceTarget> data;  // of A, PTR, TXT, SRV
};

// The names must be valid, as those that were read are.
Bytes encode_dns_query(std::span<const DnsQuestion> questions);

// The records of the four types in all sections of a response. Nothing for a query, an error, or a message
// that is malformed.
std::optional<std::vector<DnsRecord>> decode_dns_response(ByteView message);

}  // namespace qv::cast
