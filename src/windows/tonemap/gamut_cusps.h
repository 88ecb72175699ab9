// How colourful a display can be: the strongest colour that it has of each hue.
#pragma once

#include <array>
#include <cstddef>

#include "src/windows/tonemap/colour_space.h"

namespace qv::windows {

struct GamutCusps {
    struct Cusp {
        float intensity = 0;
        float chroma = 0;
    };
    // From the hue -π to π, both included.
    std::array<Cusp, 1024> cusps{};
    Matrix lms_from_rgb{};
    Matrix rgb_from_lms{};
    float top = 0;  // the maximum intensity, as a PQ code
    // Between these lies the light of every primary.
    float min = 0;
    float max = 0;

    // Mixed from the two nearest hues. `hue` is in radians.
    Cusp at(float hue) const;
};

GamutCusps build_gamut_cusps(const Primaries& primaries, float top);

}  // namespace qv::windows
