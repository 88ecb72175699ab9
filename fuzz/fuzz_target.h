// Included by every fuzz target, which defines `qv::fuzz::run`: libFuzzer calls it with each input.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "base/assert.h"

namespace qv::fuzz {
void run(std::string_view input);
}

// NOLINTNEXTLINE(readability-identifier-naming,misc-definitions-in-headers): libFuzzer's entry point
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    qv::fuzz::run({reinterpret_cast<const char*>(data), size});
    return 0;
}
