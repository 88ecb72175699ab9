// The compact form in which trackers (BEP 23, BEP 7), peer exchange (BEP 11) and the DHT (BEP 5, BEP 32) name
// a peer: the 4 or 16 bytes of its address, then its port, big-endian.
#pragma once

#include <optional>
#include <vector>

#include "base/address.h"
#include "base/bytes.h"

namespace qv {

inline constexpr std::size_t compact_v4_size = 6;
inline constexpr std::size_t compact_v6_size = 18;

void append_compact_address(Bytes& out, const Endpoint& endpoint);

// Nothing unless there are exactly 6 or 18 bytes.
std::optional<Endpoint> parse_compact_address(ByteView bytes);

// Addresses of one of the two sizes, back to back. An incomplete one at the end is left out.
std::vector<Endpoint> parse_compact_addresses(ByteView bytes, std::size_t entry_size);

}  // namespace qv
