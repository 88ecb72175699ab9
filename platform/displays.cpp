#include "platform/displays.h"

#include <algorithm>
#include <tuple>
#include <utility>

namespace qv::platform {

namespace {

// Larger is better: the shared area first, then closeness of the centres.
std::pair<long, long> closeness(const Rect& display, const Rect& place) {
    const long width = std::min(display.right(), place.right()) - std::max(display.x, place.x);
    const long height = std::min(display.bottom(), place.bottom()) - std::max(display.y, place.y);
    const long dx = (2L * display.x + display.width) - (2L * place.x + place.width);
    const long dy = (2L * display.y + display.height) - (2L * place.y + place.height);
    return {width > 0 && height > 0 ? width * height : 0, -(dx * dx + dy * dy)};
}

}  // namespace

std::vector<Display> Displays::list() const {
    std::lock_guard lock(mutex_);
    return displays_;
}

std::optional<Display> Displays::nearest(const Rect& place) const {
    std::lock_guard lock(mutex_);
    const auto best = std::ranges::max_element(
        displays_, {}, [&](const Display& display) { return closeness(display.bounds, place); });
    if (best == displays_.end()) return std::nullopt;
    return *best;
}

void Displays::on_change(std::function<void()> listener) {
    std::lock_guard lock(mutex_);
    listener_ = std::move(listener);
}

void Displays::replace(std::vector<Display> displays) { set(std::move(displays), true); }
void Displays::update(std::vector<Display> displays) { set(std::move(displays), false); }

void Displays::set(std::vector<Display> displays, bool by_hand) {
    std::function<void()> listener;
    {
        std::lock_guard lock(mutex_);
        if (by_hand_ && !by_hand) return;
        by_hand_ = by_hand;
        if (displays == displays_) return;
        displays_ = std::move(displays);
        listener = listener_;
    }
    if (listener) listener();
}

}  // namespace qv::platform
