// Which part of the film's picture its place shows when the interface fills the screen with it.
//
// `unit` is the height that the interface has laid the picture out with, for a width of 1; 0 when it has not.
#pragma once

#include <optional>

#include "platform/geometry.h"

namespace qv::windows {

struct PictureFit {
    double fit = 1;    // from the picture's pixels to the place's, as laid out
    double cover = 1;  // the same, but large enough to leave nothing of the place free
};

// Nothing when there is no layout, or no place or picture that could have one.
std::optional<PictureFit> picture_fit_scale(double unit, platform::Size picture, platform::Size place);

bool picture_covers_box(double unit, platform::Size picture, platform::Size place);

// What of the picture is seen, in its own pixels: a part of its middle, or all of it without a layout. The
// picture must not be empty.
platform::Rect fit_picture_rect(double unit, platform::Size picture, platform::Size place);

}  // namespace qv::windows
