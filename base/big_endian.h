// Unsigned integers in network byte order: the most significant byte first.
//
//     const auto length = read_big_endian<std::uint32_t>(header.subspan(4));
//     append_big_endian<std::uint16_t>(packet, port);
//
// The width is always named, never deduced. The caller has checked that the bytes are there.
#pragma once

#include <concepts>
#include <type_traits>

#include "base/assert.h"
#include "base/bytes.h"

namespace qv {

template <std::unsigned_integral T>
T read_big_endian(ByteView bytes) {
    QV_ASSERT(bytes.size() >= sizeof(T));
    T value = 0;
    for (std::size_t i = 0; i < sizeof(T); ++i) value = static_cast<T>(value << 8 | bytes[i]);
    return value;
}

template <std::unsigned_integral T>
void write_big_endian(std::span<std::uint8_t> bytes, std::type_identity_t<T> value) {
    QV_ASSERT(bytes.size() >= sizeof(T));
    for (std::size_t i = 0; i < sizeof(T); ++i)
        bytes[i] = static_cast<std::uint8_t>(value >> (8 * (sizeof(T) - 1 - i)));
}

template <std::unsigned_integral T>
void append_big_endian(Bytes& bytes, std::type_identity_t<T> value) {
    bytes.resize(bytes.size() + sizeof(T));
    write_big_endian<T>(std::span(bytes).last(sizeof(T)), value);
}

}  // namespace qv
