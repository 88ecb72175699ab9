// With which colours the picture goes to the screen: as HDR, or as plain 8-bit sRGB.
#pragma once

#include <cstdint>

#include "host/host.h"

namespace qv::windows {

enum class LayerKind : std::uint8_t {
    sdr,        // 8-bit sRGB
    hdr10,      // ITU-R BT.2020 with the PQ curve (SMPTE ST 2084)
    undecided,  // the display is not known yet
};

struct LayerTarget {
    LayerKind kind = LayerKind::undecided;
    // In nits; they count for HDR alone.
    double sdr_white = 203;
    double peak = 1000;
    bool operator==(const LayerTarget&) const = default;
};

// `sdr_forced` is the viewer's wish to see everything as SDR. QVUI_LAYER_SDR=1 wishes the same, and
// QVUI_LAYER_PEAK names another peak than the display's. Both are read at each call.
LayerTarget decide_layer_target(const host::DisplayInfo& display, bool sdr_forced);

}  // namespace qv::windows
