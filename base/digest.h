// Digests (SHA: FIPS 180-4, MD5: RFC 1321), and bytes written as text.
//
//     hex(sha1(info_bytes))                       -> "0a4d55a8d778e5022fab701977c5d840bbc486d0"
//     Sha256 digest; while (…) digest.update(chunk); auto sum = digest.finish();
#pragma once

#include <array>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"

namespace qv {

// --- SHA and MD5 ----------------------------------------------------------------------------------

using Sha1Sum = std::array<std::uint8_t, 20>;
using Sha256Sum = std::array<std::uint8_t, 32>;

Sha1Sum sha1(ByteView data);
Sha256Sum sha256(ByteView data);

// For data that arrives in pieces. After finish() the object starts anew.
template <std::size_t Size>
class Sha {
public:
    Sha();
    Sha& update(ByteView data);
    std::array<std::uint8_t, Size> finish();

private:
    alignas(8) std::array<std::byte, 112> state_;
};
using Sha1 = Sha<20>;
using Sha256 = Sha<32>;

// Only for what others name by it: anybody can make two texts with the same one.
std::array<std::uint8_t, 16> md5(ByteView data);

// --- Short digests for keys and names; none of them resists forgery without a secret key -----------

// SipHash with C rounds for each 8 bytes and D at the end. What is hashed is the plain run of bytes, no
// matter how it was cut into updates.
//
//     SipHash13 hash;                  // the key is zero unless given
//     hash.update(path).update("\xff").update_integer(size);
//     fmt::format("{:016x}", hash.finish());
template <int C, int D>
class SipHash {
public:
    explicit SipHash(std::uint64_t key0 = 0, std::uint64_t key1 = 0);
    SipHash& update(ByteView data);
    // The integer's bytes, least significant first.
    template <std::integral T>
    SipHash& update_integer(T value) {
        std::array<std::uint8_t, sizeof(T)> bytes;
        for (std::size_t i = 0; i < sizeof(T); ++i) bytes[i] = static_cast<std::uint8_t>(value >> (8 * i));
        return update(bytes);
    }
    // The digest of everything so far; more may follow.
    std::uint64_t finish() const;

private:
    std::uint64_t v0_, v1_, v2_, v3_;
    std::uint64_t tail_ = 0;  // the bytes that do not fill a word yet
    std::uint64_t length_ = 0;
};
using SipHash13 = SipHash<1, 3>;
using SipHash24 = SipHash<2, 4>;

// FNV-1a. To go on with more data, pass the last result as `state`.
inline std::uint32_t fnv1a_32(ByteView data, std::uint32_t state = 0x811c9dc5) {
    for (std::uint8_t byte : data) state = (state ^ byte) * 0x01000193;
    return state;
}
inline std::uint64_t fnv1a_64(ByteView data, std::uint64_t state = 0xcbf29ce484222325) {
    for (std::uint8_t byte : data) state = (state ^ byte) * 0x100000001b3;
    return state;
}

// --- Bytes as text --------------------------------------------------------------------------------

// The value of a hexadecimal digit of either case, or -1.
int hex_digit(char c);

// Lower-case digits, two for each byte.
std::string hex(ByteView data);

// Digits of either case, an even number of them and nothing else.
std::optional<Bytes> parse_hex(std::string_view text);
// The same for exactly N bytes:  parse_hex<20>(info_hash)
template <std::size_t N>
std::optional<std::array<std::uint8_t, N>> parse_hex(std::string_view text) {
    if (text.size() != 2 * N) return std::nullopt;
    auto bytes = parse_hex(text);
    if (!bytes) return std::nullopt;
    std::array<std::uint8_t, N> result;
    for (std::size_t i = 0; i < N; ++i) result[i] = (*bytes)[i];
    return result;
}

// The standard alphabet with padding.
std::string base64(ByteView data);
// Strict: padded to whole groups of four, no white space, no stray bits. Each Bytes has one text only.
std::optional<Bytes> parse_base64(std::string_view text);

}  // namespace qv
