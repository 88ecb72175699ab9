#include "host/element.h"

#include <algorithm>
#include <cmath>

#include "platform/composition.h"

namespace qv::host {

namespace {

// No window is larger, and what shows the element may make a picture of its whole size.
constexpr double max_pixels = 32767;
constexpr std::size_t corners = 4;

bool is_length(double pixels) { return pixels >= 0 && pixels <= max_pixels; }

bool is_possible(const Place& place) {
    return is_length(std::abs(place.x)) && is_length(std::abs(place.y)) && is_length(place.width) &&
           is_length(place.height);
}

platform::Clip overlap(const Place& a, const Place& b) {
    return {std::max(a.x, b.x), std::max(a.y, b.y), std::min(a.x + a.width, b.x + b.width),
            std::min(a.y + a.height, b.y + b.height)};
}

}  // namespace

Result<> Placement::check() const {
    if (!is_possible(place())) return fail("the place is out of all bounds");
    if (clip && !is_possible(*clip)) return fail("the clip is out of all bounds");
    if (radii && (radii->size() != corners || !std::ranges::all_of(*radii, is_length)))
        return fail("the radii must be four lengths");
    return {};
}

void apply_placement(platform::Visual& element, const std::optional<Placement>& placement) {
    if (!placement) return element.set_opacity(0);
    platform::Clip clip = overlap(placement->place(), placement->clip.value_or(placement->place()));
    if (placement->radii) {
        std::ranges::transform(*placement->radii, clip.radii.begin(),
                               [](double radius) { return static_cast<float>(radius); });
    }
    element.set_clip(clip);
    element.set_opacity(std::clamp(placement->opacity.value_or(1), 0.0, 1.0));
}

}  // namespace qv::host
