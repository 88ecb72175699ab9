// Maps whole pictures of a film to the display: its colours on a grid, worked out once by tone_map.h, and
// what lies between them interpolated. Where that strays, the exact colour is worked out when it first
// appears.
#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "src/windows/tonemap/tone_map.h"

namespace qv::windows {

// Not to be changed after it was built; then any number of threads may use it at once.
struct ToneMapTable {
    ToneMapParams params;
    // The rest is empty when `params` says that every colour stays.

    // Codes from 0 to 1023 for every fifth 8-bit code of red (which runs fastest), green and blue.
    std::vector<Colour> lut;
    // For each cube between eight of them whether it strays.
    std::vector<std::uint8_t> cell_flags;
    // What was worked out exactly: the 8-bit codes and a mark above, the 10-bit ones below.
    mutable std::vector<std::atomic<std::uint64_t>> exact_cache;

    double build_ms = 0;
};

// Takes all processors for a moment.
ToneMapTable build_tonemap_table(ToneMapParams params);

// Maps a pixel of 10-bit codes: red in the lowest bits, green, blue, and two bits above that stay.
std::uint32_t mapped_pixel(const ToneMapTable& table, std::uint32_t pixel);

}  // namespace qv::windows
