// How large a swap chain is made for the picture's box, and how one of any size is laid into a box.
#pragma once

#include <optional>

#include "host/window.h"
#include "platform/geometry.h"
#include "src/windows/layer/video_layout.h"

namespace qv::windows {

inline constexpr double usual_monitor_aspect = 16.0 / 9;

// One swap chain that holds a laid-out picture with its surroundings both for the window and for the monitor,
// so that it can glide from one to the other.
struct Span {
    platform::Size size;
    double picture_height = 0;
    double shader_scale = 1;  // for the lengths in mpv's `glsl-shader-opts`
};

// What decides where the picture lies in a swap chain.
struct PictureShape {
    VideoLayout video;
    // The interface has laid the picture out itself, with this height for a width of 1; 0 when it has not.
    double unit = 0;
    double monitor_aspect = usual_monitor_aspect;
    std::optional<Span> span;
};

// From a swap chain's pixels to the window's.
struct PictureTransform {
    double scale_x = 1;
    double scale_y = 1;
    double x = 0;
    double y = 0;

    host::Place apply(const platform::Rect& area) const {
        return {x + area.x * scale_x, y + area.y * scale_y, area.width * scale_x, area.height * scale_y};
    }
    bool operator==(const PictureTransform&) const = default;
};

host::Place place_of(const platform::Rect& box);

// Puts the video where mpv would draw it in a swap chain of the box's own size. With `fill`, bars of a pixel
// or so are stretched away.
PictureTransform fs_placement_step(const PictureShape& shape, platform::Size swap_chain,
                                   const host::Place& box, bool fill);

// A laid-out picture gets more than its box shows, and more still while the window is being `dragged`.
platform::Size wanted_chain_size(const PictureShape& shape, platform::Size box, bool dragged);

// Nothing unless the two boxes together need bars on both axes.
std::optional<Span> fullscreen_span(double unit, platform::Size one, platform::Size other);

// The share of the way between two boxes at which the box has the laid-out picture's own shape: there the
// scale turns from following one side to following the other. Nothing when that is at either end, or nowhere.
std::optional<double> glide_corner(double unit, platform::Size from, platform::Size to);

}  // namespace qv::windows
