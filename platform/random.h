// Random numbers from the system's own source: good for keys and tokens, and fast enough for everything else.
// Any thread may call these; they cannot fail.
#pragma once

#include <concepts>
#include <cstdint>
#include <span>

namespace qv::platform {

void fill_random(std::span<std::uint8_t> bytes);

//     const auto token = random_number<std::uint64_t>();
template <std::unsigned_integral T>
T random_number() {
    T number;
    fill_random({reinterpret_cast<std::uint8_t*>(&number), sizeof number});
    return number;
}

}  // namespace qv::platform
