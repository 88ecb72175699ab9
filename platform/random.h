// Random numbers from the system's own source: good for keys and tokens, and fast enough for everything else.
// Any thread may call these; they cannot fail.
#pragma once

#include <concepts>
#include <cstdint>
#include <span>
#include <string>

namespace qv::platform {

void fill_random(std::span<std::uint8_t> bytes);

//     const auto token = random_number<std::uint64_t>();
template <std::unsigned_integral T>
T random_number() {
    T number;
    fill_random({reinterpret_cast<std::uint8_t*>(&number), sizeof number});
    return number;
}

// Uniform in [0, 1), with every bit that a double holds.
double random_fraction();

// Two lower-case hex digits for each random byte.
std::string random_hex(std::size_t byte_count);

// For addresses and tickets that nobody may guess: 128 bits in hex.
inline std::string random_token() { return random_hex(16); }

}  // namespace qv::platform
