#include "src/windows/layer/video_layout.h"

#include <algorithm>
#include <cmath>

#include "base/numbers.h"

namespace qv::windows {

namespace {

using platform::Size;

// A stretch of one axis.
struct Extent {
    int start = 0;
    int length = 0;
};

float single(double value) { return static_cast<float>(value); }

// Small enough for sums of several.
int whole(double value) {
    constexpr int limit = 1 << 28;
    return std::clamp(to_integer<int>(value), -limit, limit);
}

Extent inside_margins(int length, double before_share, double after_share) {
    const int before = std::clamp(whole(before_share * length), 0, length);
    const int after = std::clamp(whole(after_share * length), 0, length);
    return before + after >= length ? Extent{0, 1} : Extent{before, length - before - after};
}

Size fitted_size(const VideoLayout& layout, Size available) {
    const Size display = layout.display;
    const int height = whole(single(available.width) / single(display.width) * single(display.height));
    if (height > available.height || height < layout.video.height) {
        const int width = whole(single(available.height) / single(display.height) * single(display.width));
        if (width <= available.width) return {width, available.height};
    }
    return {available.width, height};
}

Size size_before_zoom(const VideoLayout& layout, Size available) {
    using enum VideoLayout::Unscaled;
    const bool fits = layout.display.width <= available.width && layout.display.height <= available.height;
    if (layout.unscaled == yes || (layout.unscaled == downscale_big && fits)) return layout.display;
    const Size fit = fitted_size(layout, available);
    if (layout.unscaled == downscale_big) return fit;

    // Panscan fills that much of the bars.
    const double panscan = single(layout.panscan);
    if (const double bars = (available.height - fit.height) * panscan; available.height != fit.height)
        return {whole(fit.width + bars * fit.width / std::max(fit.height, 1)), whole(fit.height + bars)};
    const double bars = (available.width - fit.width) * panscan;
    return {whole(fit.width + bars), whole(fit.height + bars * fit.height / std::max(fit.width, 1))};
}

Extent place_on_axis(const VideoLayout& layout, Extent available, int length, double scale, double align,
                     double pan) {
    const int size = std::max(whole(std::exp2(single(layout.zoom)) * single(scale) * single(length)), 1);
    const float share = layout.recenter && size <= available.length ? 0.5F : (single(align) + 1) / 2;
    return {available.start + whole(single(size) * single(pan) + single(available.length - size) * share),
            size};
}

}  // namespace

std::optional<platform::Rect> mpv_video_rect(const VideoLayout& layout, Size frame) {
    if (!layout.keepaspect || layout.display.empty() || frame.empty()) return std::nullopt;
    const Extent across = inside_margins(frame.width, layout.margin_left, layout.margin_right);
    const Extent down = inside_margins(frame.height, layout.margin_top, layout.margin_bottom);
    const Size size = size_before_zoom(layout, {across.length, down.length});
    const Extent x = place_on_axis(layout, across, size.width, layout.scale_x, layout.align_x, layout.pan_x);
    const Extent y = place_on_axis(layout, down, size.height, layout.scale_y, layout.align_y, layout.pan_y);
    return platform::Rect{x.start, y.start, x.length, y.length};
}

}  // namespace qv::windows
