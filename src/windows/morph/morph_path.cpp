#include "src/windows/morph/morph_path.h"

#include <algorithm>
#include <cmath>

#include "base/numbers.h"

namespace qv::windows {

namespace {

using platform::Rect;

constexpr int max_coordinate = 32767;

double eased(double progress, MorphCurve curve) {
    if (curve == MorphCurve::ease_out) return 1 - std::pow(1 - progress, 2);
    return progress < 0.5 ? 4 * std::pow(progress, 3) : 1 - std::pow(2 - 2 * progress, 3) / 2;
}

}  // namespace

double desktop_scale(const platform::WindowState& window) { return std::max(window.scale, 1.0); }

int to_pixels(double units, double scale) {
    return std::clamp(round_to_integer<int>(units * scale), -max_coordinate, max_coordinate);
}

std::optional<Rect> morph_target(const MorphRequest& request, bool unclamped,
                                 const platform::WindowState& window, const platform::Displays& displays) {
    if (!(request.width > 0 && request.height > 0)) return std::nullopt;
    const auto pixels = [scale = desktop_scale(window)](double units) { return to_pixels(units, scale); };
    Rect target{
        pixels(request.x), pixels(request.y),
        std::max(pixels(request.width), window.least.width + window.frame.width - window.client.width),
        std::max(pixels(request.height), window.least.height + window.frame.height - window.client.height)};
    const auto display = displays.nearest(request.corner ? window.frame : target);
    if (!display) return std::nullopt;
    const Rect& work = display->work_area;
    if (request.corner) {
        target.x = work.right() - pixels(request.pad) - target.width;
        target.y = work.bottom() - pixels(request.pad) - target.height;
    }
    if (unclamped) return target;
    target.width = std::max(std::min(target.width, work.width), 1);
    target.height = std::max(std::min(target.height, work.height), 1);
    target.x = clamp_number(target.x, work.x, work.right() - target.width);
    target.y = clamp_number(target.y, work.y, work.bottom() - target.height);
    return target;
}

Rect morph_step(Rect from, Rect to, double progress, MorphCurve curve) {
    if (progress >= 1) return to;
    const auto at = [share = eased(progress, curve)](int start, int end) {
        return round_to_integer<int>(start + (end - start) * share);
    };
    return {at(from.x, to.x), at(from.y, to.y), at(from.width, to.width), at(from.height, to.height)};
}

Rect client_inside(Rect frame, const platform::WindowState& window) {
    return {frame.x + window.client.x - window.frame.x, frame.y + window.client.y - window.frame.y,
            std::max(frame.width + window.client.width - window.frame.width, 1),
            std::max(frame.height + window.client.height - window.frame.height, 1)};
}

}  // namespace qv::windows
