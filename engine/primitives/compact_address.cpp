#include "engine/primitives/compact_address.h"

#include <algorithm>

#include "base/assert.h"
#include "base/big_endian.h"

namespace qv {

namespace {

template <std::size_t AddressSize>
Endpoint endpoint_from(ByteView bytes) {
    std::array<std::uint8_t, AddressSize> address;
    std::ranges::copy(bytes.first(AddressSize), address.begin());
    return {IpAddress(address), read_big_endian<std::uint16_t>(bytes.subspan(AddressSize))};
}

}  // namespace

void append_compact_address(Bytes& out, const Endpoint& endpoint) {
    const auto address = endpoint.address.bytes();
    out.insert(out.end(), address.begin(), address.end());
    append_big_endian<std::uint16_t>(out, endpoint.port);
}

std::optional<Endpoint> parse_compact_address(ByteView bytes) {
    if (bytes.size() == compact_v4_size) return endpoint_from<4>(bytes);
    if (bytes.size() == compact_v6_size) return endpoint_from<16>(bytes);
    return std::nullopt;
}

std::vector<Endpoint> parse_compact_addresses(ByteView bytes, std::size_t entry_size) {
    QV_ASSERT(entry_size == compact_v4_size || entry_size == compact_v6_size);
    std::vector<Endpoint> endpoints;
    for (; bytes.size() >= entry_size; bytes = bytes.subspan(entry_size)) {
        if (const auto endpoint = parse_compact_address(bytes.first(entry_size)))
            endpoints.push_back(*endpoint);
    }
    return endpoints;
}

}  // namespace qv
