#include "host/picture_surface.h"

#include <algorithm>
#include <utility>

namespace qv::host {

namespace {

constexpr unsigned brightness_percent = 70;
constexpr std::size_t slots = 2;

void darken_into(const platform::Canvas& canvas, const platform::Picture& copy) {
    const std::size_t row_bytes = static_cast<std::size_t>(copy.size.width) * bytes_per_pixel(copy.format);
    for (std::size_t y = 0; y < static_cast<std::size_t>(copy.size.height); ++y) {
        std::ranges::transform(
            std::span(copy.pixels).subspan(y * row_bytes, row_bytes),
            canvas.pixels.subspan(y * canvas.stride).begin(), [](std::byte channel) {
                return static_cast<std::byte>(std::to_integer<unsigned>(channel) * brightness_percent / 100);
            });
    }
}

}  // namespace

PictureSurface::PictureSurface(platform::Composition& composition, platform::Visual& parent)
    : composition_(composition), parent_(parent) {}

PictureSurface::State PictureSurface::state() const {
    const std::scoped_lock lock(mutex_);
    return state_;
}

void PictureSurface::listen(Listeners listeners) {
    const std::scoped_lock lock(mutex_);
    std::swap(listeners_, listeners);
}

Result<> PictureSurface::fill(const platform::Picture& copy, const Place& place) {
    auto swap_chain = swap_chain_;
    if (!swap_chain || swap_chain->size() != copy.size) {
        QV_TRY(swap_chain, platform::SwapChain::in_memory(copy.size));
    }
    QV_TRY(const platform::Canvas canvas, swap_chain->begin());
    darken_into(canvas, copy);
    QV_TRY(swap_chain->present());
    if (swap_chain == swap_chain_ && place == place_) return {};

    // The new visual comes complete: a commit by somebody else may show any step.
    auto visual = composition_.create_visual();
    visual->set_content(swap_chain);
    visual->set_offset(place.x, place.y);
    visual->set_scale(place.width / copy.size.width, place.height / copy.size.height);
    parent_.add(visual);
    if (visual_) parent_.remove(*visual_);
    visual_ = std::move(visual);
    swap_chain_ = std::move(swap_chain);
    place_ = place;
    if (state().read) composition_.commit();
    return {};
}

Result<std::uint64_t> PictureSurface::present(const platform::Picture& copy, const Place& place) {
    QV_TRY(fill(copy, place));
    std::unique_lock lock(mutex_);
    const std::uint64_t id = ++state_.presented;
    copies_.push_front({id, platform::Clock::now()});
    if (copies_.size() <= slots) return id;
    const Copy oldest = copies_.back();
    copies_.pop_back();
    const auto dropped = oldest.shown ? nullptr : listeners_.dropped;
    const bool read = state_.read;
    lock.unlock();
    if (dropped) dropped(oldest.id, read ? "replaced" : "unread");
    return id;
}

void PictureSurface::clear() {
    if (!visual_) return;
    parent_.remove(*std::exchange(visual_, nullptr));
    swap_chain_.reset();
    composition_.commit();
    const std::scoped_lock lock(mutex_);
    copies_.clear();
}

void PictureSurface::set_read(bool read) {
    std::unique_lock lock(mutex_);
    if (std::exchange(state_.read, read) == read) return;
    const State now = state_;
    const auto changed = listeners_.read_changed;
    lock.unlock();
    composition_.commit();  // what was presented unread has had none
    if (changed) changed(now);
}

std::optional<std::uint64_t> PictureSurface::copy_shown_in(const platform::ShownFrame& frame) {
    const std::scoped_lock lock(mutex_);
    const auto copy =
        std::ranges::find_if(copies_, [&](const Copy& each) { return each.presented_at <= frame.began; });
    if (!state_.read || copy == copies_.end()) return std::nullopt;
    if (!std::exchange(copy->shown, true)) ++state_.shown;
    state_.last_shown = std::max(state_.last_shown, copy->id);
    return copy->id;
}

}  // namespace qv::host
