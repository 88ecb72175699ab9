// Ids and addresses that are short to write.
#pragma once

#include <fmt/core.h>

#include "engine/dht/krpc.h"

namespace qv::dht {

// The digits, followed by zeros.
inline Id160 id_of(std::string_view digits) {
    return Id160::from_hex(fmt::format("{:0<40}", digits)).value();
}

inline Endpoint at(std::string_view text) { return Endpoint::parse(text).value(); }

// An address of its own for each number.
inline Endpoint host(unsigned number) {
    const auto byte = [&](unsigned shift) { return static_cast<std::uint8_t>(number >> shift); };
    return {{10, byte(16), byte(8), byte(0)}, 6881};
}

// The contact whose id begins with that byte.
inline Contact contact(unsigned byte) { return {id_of(fmt::format("{:02x}", byte)), host(byte)}; }

}  // namespace qv::dht
