// Switches that the environment sets for one run: for tests, for measuring, and for finding faults.
#pragma once

#include <cstdint>
#include <string_view>

namespace qv::home {

// On only when the variable is exactly "1". Read anew at each call.
bool switch_is_on(std::string_view variable);
// Off only when it is exactly "0".
bool switch_is_off(std::string_view variable);

// Read at its first use; it then keeps its value.
std::uint8_t rz_sync_level();  // QVUI_RZ_SYNC, or 2; 0 never resizes in step with the frames

// What the interface and the picture do is logged in detail. Read like the one above.
bool glass_log_on();  // QVUI_GLASS_LOG is set, to whatever text
bool osc_log_on();    // QVUI_GLASS_LOG or QVUI_OSC_LOG is neither empty nor "0"

// QVUI_GLASS_START_LOG=1: write a line at each step of the start, with the time in milliseconds. Steps of
// one start compare with each other alone.
//     log_start_mark("main")  ->  [start] 81234.5 main
void log_start_mark(std::string_view name);

}  // namespace qv::home
