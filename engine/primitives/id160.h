// The 160-bit identifier of BitTorrent: an info hash, a peer id, a DHT node id.
//
//     const Id160 info_hash{sha1(raw_info)};
//     log_info("torrent", "added {}", info_hash.hex());
//
// Ids compare as unsigned big-endian numbers, and hash, so they serve as keys.
#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"

namespace qv {

struct Id160 {
    static constexpr std::size_t byte_count = 20;
    static constexpr unsigned bit_count = 160;

    std::array<std::uint8_t, byte_count> bytes{};

    // Nothing unless there are exactly 20 bytes, or 40 hexadecimal digits of either case.
    static std::optional<Id160> from_bytes(ByteView bytes);
    static std::optional<Id160> from_hex(std::string_view digits);

    std::string hex() const;  // 40 lower-case digits

    // Bit 0 is the most significant one.
    constexpr bool bit(unsigned index) const { return (bytes[index / 8] & mask_of(index)) != 0; }
    constexpr void set_bit(unsigned index, bool value) {
        std::uint8_t& byte = bytes[index / 8];
        byte = static_cast<std::uint8_t>(value ? byte | mask_of(index) : byte & ~mask_of(index));
    }

    // The XOR metric of Kademlia (BEP 5).
    constexpr Id160 distance_to(const Id160& other) const {
        Id160 distance;
        for (std::size_t i = 0; i < byte_count; ++i) distance.bytes[i] = bytes[i] ^ other.bytes[i];
        return distance;
    }

    friend constexpr auto operator<=>(const Id160&, const Id160&) = default;

private:
    static constexpr unsigned mask_of(unsigned index) { return 0x80U >> (index % 8); }
};

// A new peer id or node id: the client's tag in the style of BEP 20, then 12 random bytes.
Id160 generate_client_id();

}  // namespace qv

template <>
struct std::hash<qv::Id160> {
    std::size_t operator()(const qv::Id160& id) const noexcept {
        return std::hash<std::string_view>()(qv::ByteView(id.bytes).text());
    }
};
