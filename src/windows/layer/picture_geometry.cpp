#include "src/windows/layer/picture_geometry.h"

#include <algorithm>
#include <cmath>

#include "base/numbers.h"

namespace qv::windows {

namespace {

using host::Place;
using platform::Rect;
using platform::Size;

constexpr double max_stretched_bar = 1.6;  // pixels
constexpr double drag_reserve = 1.25;
constexpr double max_span_pixels = 12'000'000;
constexpr double span_tolerance = 0.002;
constexpr double corner_margin = 0.02;
constexpr double max_side = 32767;

PictureTransform centred(const Place& area, double scale, const Place& on) {
    return {scale, scale, on.x + on.width / 2 - (area.x + area.width / 2) * scale,
            on.y + on.height / 2 - (area.y + area.height / 2) * scale};
}

PictureTransform stretched(const Place& area, const Place& over) {
    const double scale_x = over.width / area.width;
    const double scale_y = over.height / area.height;
    return {scale_x, scale_y, over.x - area.x * scale_x, over.y - area.y * scale_y};
}

PictureTransform laid_out_transform(const PictureShape& shape, const Place& whole, double picture_height,
                                    const Place& box) {
    if (!(box.width > 0 && box.height > 0 && picture_height > 0)) return {.x = box.x, .y = box.y};
    const double fit = std::min(box.height, shape.unit * box.width) / picture_height;
    return centred(whole, std::max({fit, box.width / whole.width, box.height / whole.height}), box);
}

bool nearly_fills(const Rect& video, const Place& box) {
    return std::max({std::abs(video.x * 1.0), std::abs(video.y * 1.0), std::abs(video.right() - box.width),
                     std::abs(video.bottom() - box.height)}) <= max_stretched_bar;
}

int side_for(double length) { return to_integer<int>(std::min(std::ceil(length), max_side)); }

// Of the same parity, so that the box lies in its middle on whole pixels.
int grown(int side, double wanted) {
    const int length = std::max(side, side_for(wanted));
    return length + (length - side) % 2;
}

}  // namespace

Place place_of(const Rect& box) { return {box.x * 1.0, box.y * 1.0, box.width * 1.0, box.height * 1.0}; }

PictureTransform fs_placement_step(const PictureShape& shape, Size swap_chain, const Place& box, bool fill) {
    if (swap_chain.empty()) return {.x = box.x, .y = box.y};
    const Place whole = place_of({0, 0, swap_chain.width, swap_chain.height});
    if (shape.unit > 0) {
        const bool spans = shape.span && shape.span->size == swap_chain;
        const double picture_height =
            spans ? shape.span->picture_height : std::min(shape.unit * whole.width, whole.height);
        return laid_out_transform(shape, whole, picture_height, box);
    }
    const Size box_size{round_to_integer<int>(box.width), round_to_integer<int>(box.height)};
    const auto now = mpv_video_rect(shape.video, swap_chain);
    const auto wanted = mpv_video_rect(shape.video, box_size);
    if (!now || !wanted || (!fill && box_size == swap_chain)) return stretched(whole, box);
    if (fill && nearly_fills(*wanted, box)) return stretched(place_of(*now), box);
    const double scale =
        now->width >= now->height ? wanted->width * 1.0 / now->width : wanted->height * 1.0 / now->height;
    return centred(place_of(*now), scale, PictureTransform{.x = box.x, .y = box.y}.apply(*wanted));
}

Size wanted_chain_size(const PictureShape& shape, Size box, bool dragged) {
    if (shape.unit > 0 && shape.span) return shape.span->size;
    if (!(shape.unit > 0) || box.empty()) return box;
    const double reserve = dragged ? drag_reserve : 1;
    if (box.height > shape.unit * box.width) return {box.width, grown(box.height, reserve * box.height)};
    return {grown(box.width, std::max(shape.monitor_aspect * box.height, reserve * box.width)), box.height};
}

std::optional<Span> fullscreen_span(double unit, Size one, Size other) {
    // The picture's height in each box.
    const double first = std::min<double>(one.height, unit * one.width);
    const double second = std::min<double>(other.height, unit * other.width);
    if (!(unit > 0 && first > 0 && second > 0)) return std::nullopt;
    // What both need around it, in picture heights.
    const double heights = std::max(one.height / first, other.height / second);
    const double widths = std::max(one.width / first, other.width / second);
    if (heights <= 1 + span_tolerance || widths <= 1 / unit + span_tolerance) return std::nullopt;
    const double picture_height = std::min(std::max(std::min(first, second), std::max(first, second) / 2),
                                           std::sqrt(max_span_pixels / (widths * heights)));
    const Size size{side_for(widths * picture_height) + 2, side_for(heights * picture_height) + 2};
    return Span{size, picture_height, picture_height / std::min<double>(size.height, unit * size.width)};
}

std::optional<double> glide_corner(double unit, Size from, Size to) {
    const double change = unit * (to.width - from.width) - (to.height - from.height);
    if (!(unit > 0) || std::abs(change) <= 1e-9) return std::nullopt;
    const double share = (from.height - unit * from.width) / change;
    return share > corner_margin && share < 1 - corner_margin ? std::optional(share) : std::nullopt;
}

}  // namespace qv::windows
