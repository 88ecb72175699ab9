// Where a morph leads, and the rectangles on its way.
#pragma once

#include <optional>

#include "platform/displays.h"
#include "platform/geometry.h"
#include "platform/window.h"

namespace qv::windows {

// The window's outer rectangle, in units of 1/96 inch.
struct MorphRequest {
    double x = 0;
    double y = 0;
    double width = 0;
    double height = 0;
    bool corner = false;  // in the work area's lower right corner, `pad` from its edges, and not at x, y
    double pad = 0;
    double ms = 0;
    bool grow = false;  // the picture is drawn in its final size from the start
};

enum class MorphCurve { ease_in_out, ease_out };

// The scale of the units above, and of all places on the desktop that the interface names.
double desktop_scale(const platform::WindowState& window);

// The outer rectangle in pixels: no smaller than the window can be, and inside the work area unless
// `unclamped`. Nothing for a request without a size, or without a display.
std::optional<platform::Rect> morph_target(const MorphRequest& request, bool unclamped,
                                           const platform::WindowState& window,
                                           const platform::Displays& displays);

// `progress` is the share of the time, from 0 on.
platform::Rect morph_step(platform::Rect from, platform::Rect to, double progress, MorphCurve curve);

// The client area that the window would have with this outer rectangle.
platform::Rect client_inside(platform::Rect frame, const platform::WindowState& window);

// A number of units in pixels, within the range of the desktop's coordinates.
int to_pixels(double units, double scale);

}  // namespace qv::windows
