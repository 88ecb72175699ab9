// The switches of the glass (docs/switches.md).
#pragma once

#include <chrono>
#include <cstdint>
#include <string>

namespace qv::windows {

// QVUI_GLASS, read at each call: "slang" without it; empty for "native", "dcomp" and "off".
std::string read_glass_mode_env();
// Whether the player makes copies for the glass.
bool glass_mode_is_slang();

struct GlassSettings {
    bool sync = true;           // glass and picture change in one frame
    std::uint32_t strip = 320;  // the least height of a copy, in units of 1/96 inch; 0 copies everything
    // An unread copy is renewed after this time; 0 for never.
    std::chrono::duration<double, std::milli> keep{250};

    static GlassSettings from_environment();
};

}  // namespace qv::windows
