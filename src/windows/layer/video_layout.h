// Where mpv draws the video inside a frame.
#pragma once

#include <cstdint>
#include <optional>

#include "platform/geometry.h"

namespace qv::windows {

// How mpv lays the picture out in its place: the properties of these names, as last read.
struct VideoLayout {
    // After rotation; `display` has square pixels.
    platform::Size display;
    platform::Size video;
    enum class Unscaled : std::uint8_t { no, yes, downscale_big } unscaled = Unscaled::no;
    bool keepaspect = true;
    bool recenter = false;
    double panscan = 0;
    double zoom = 0;
    double pan_x = 0, pan_y = 0;
    double align_x = 0, align_y = 0;
    double scale_x = 1, scale_y = 1;
    // Shares of the window that stay free.
    double margin_left = 0, margin_right = 0, margin_top = 0, margin_bottom = 0;

    // Rises whenever a command sets `keepaspect` here itself. Whoever reads the property from mpv looks at
    // this before, and keeps what stands here when it has risen meanwhile: the reading is the older one.
    std::uint64_t keepaspect_generation = 0;
};

// The video's rectangle in a frame of this size, by mpv's own rules and with its rounding. Nothing while
// there is no video, or while it is stretched over the whole frame.
std::optional<platform::Rect> mpv_video_rect(const VideoLayout& layout, platform::Size frame);

}  // namespace qv::windows
