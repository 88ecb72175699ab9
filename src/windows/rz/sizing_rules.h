// The geometry of sizing a window that has no frame.
#pragma once

#include <optional>
#include <string_view>

#include "platform/geometry.h"
#include "platform/window.h"

namespace qv::windows {

// Which way an edge lies from the window's middle: -1, 0 or 1 on each axis.
platform::Point direction_of(platform::Edge edge);
platform::Edge edge_towards(platform::Point direction);

// The zone at a point of the client area: 8 units inside each edge, with corners where they meet. With
// `wide_top_corners` the upper ones are 10 wide. In a window lower than 512 units, where controls are small
// and lie close to the edges, it takes less: a 64th of the height, but 4 units at least. A window with a
// frame has none, nor one that fills the screen.
platform::Edge sizing_zone_at(const platform::WindowState& window, platform::Point point,
                              bool wide_top_corners);
platform::Cursor cursor_of(platform::Edge edge);

// The rectangle with one edge pulled so far, no smaller than `least` and in the given shape. The opposite
// edges stay; a side that only follows the aspect grows to the right or down.
platform::Rect pulled_rect(platform::Rect start, platform::Edge edge, platform::Point distance,
                           platform::Size least, std::optional<double> aspect);

// Shrinks `proposed`, keeping its shape, until it hangs off the work area no further than the window does
// now, or than the pointer has taken it (`incoming`).
platform::Rect fit_sizing_on_screen(platform::Rect proposed, platform::Rect incoming, platform::Edge edge,
                                    platform::Rect window, platform::Rect work_area);

// How the traces number the edges: 1 left, 2 right, 3 top, 4 and 5 its corners, 6 bottom, 7 and 8 its
// corners.
int sizing_code(platform::Edge edge);

}  // namespace qv::windows
