#include "src/windows/layer/ease_out.h"

#include <cmath>

namespace qv::windows {

using platform::Animation;

// The eased share of the way after the share x of the time is 1 - (1 - x)^3.
Animation make_ease_out_animation(double seconds, float from, float to) {
    if (seconds <= 0) return {.last = to};
    const double way = to - from;
    const double d = seconds;
    return {.segments = {{.constant = from,
                          .linear = 3 * way / d,
                          .quadratic = -3 * way / (d * d),
                          .cubic = way / (d * d * d)}},
            .end = seconds,
            .last = to};
}

// Both parts follow the one eased share, so the speed changes only as much as the ways differ.
Animation make_split_ease_out_animation(const BoxGlide& glide, std::size_t component) {
    const float from = glide.start.at(component);
    const float to = glide.end.at(component);
    if (!glide.middle || glide.seconds <= 0) return make_ease_out_animation(glide.seconds, from, to);

    const float through = glide.middle->box.at(component);
    const double share = glide.middle->share;
    const double d = glide.seconds;
    const double left = std::cbrt(1 - share);  // of the time, once the middle is reached
    const double first = (through - from) / share;
    const double second = (to - through) / (1 - share);
    return {.segments = {{.constant = from,
                          .linear = 3 * first / d,
                          .quadratic = -3 * first / (d * d),
                          .cubic = first / (d * d * d)},
                         {.begin = (1 - left) * d,
                          .constant = through,
                          .linear = 3 * left * left * second / d,
                          .quadratic = -3 * left * second / (d * d),
                          .cubic = second / (d * d * d)}},
            .end = d,
            .last = to};
}

}  // namespace qv::windows
