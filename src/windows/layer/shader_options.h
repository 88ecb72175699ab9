// mpv's option `glsl-shader-opts`: "key=value" entries with commas between them.
#pragma once

#include <string>
#include <string_view>

namespace qv::windows {

// The options for a picture drawn `scale` times as large. The sun that the interface's shaders paint has its
// place and its radius in there ("sun_x", "sun_y", "sun_r"), which grow with the picture; without a radius it
// gets the usual one. Everything else stays as it is, in its order.
std::string scale_sun_values(std::string_view options, double scale);

}  // namespace qv::windows
