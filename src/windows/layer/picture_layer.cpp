#include "src/windows/layer/picture_layer.h"

#include <fmt/core.h>

#include <algorithm>
#include <string>
#include <utility>

#include "base/numbers.h"
#include "platform/log.h"
#include "src/windows/layer/picture_fit.h"
#include "src/windows/layer/picture_log.h"
#include "src/windows/layer/window_trace.h"

namespace qv::windows {

namespace {

constexpr std::uint32_t logged_places = 6;

// An element that is there at all gets a pixel.
platform::Rect pixels_of(const host::Place& place) {
    return {round_to_integer<int>(place.x), round_to_integer<int>(place.y),
            std::max(round_to_integer<int>(place.width), 1),
            std::max(round_to_integer<int>(place.height), 1)};
}

std::string place_text(const std::optional<host::Place>& place) {
    if (!place) return "none";
    return fmt::format("{}x{} at {},{}", place->width, place->height, place->x, place->y);
}

// Making a visual or its clip cannot fail.
void log_attach(std::uint32_t count, const host::LayerSite& site) {
    if (!site.composition) {
        return platform::log_line(
            "[quorvane mpv] picture: attach {}: window {} has no composition; nothing can be shown under it",
            count, site.window->id());
    }
    platform::log_line(
        "[quorvane mpv] picture: attach {}: window {}, device {}, underlay {}, visual made true, clipped "
        "true",
        count, site.window->id(), static_cast<const void*>(site.composition),
        static_cast<const void*>(site.parent));
}

class HostLayer final : public host::Layer {
public:
    explicit HostLayer(PictureLayer& picture) : picture_(picture) {}
    void attach(const host::LayerSite& site) override { picture_.attach_layer(site); }
    void place(const std::optional<host::Place>& place, double) override { picture_.place_layer(place); }
    void frame(const platform::ShownFrame& frame) override {
        window_frame_timing_hook(frame);
        picture_.on_layer_frame(frame);
    }

private:
    PictureLayer& picture_;
};

}  // namespace

std::unique_ptr<host::Layer> PictureLayer::video_layer_factory() {
    return std::make_unique<HostLayer>(*this);
}

void PictureLayer::attach_layer(const host::LayerSite& site) {
    const Change scope(*this);
    ++counts_.attaches;
    counts_.no_composition = site.composition == nullptr;
    site_ = site;
    visuals_.reset();
    if (site.composition) visuals_.emplace(site);
    placement_.set_client(site.window->state().client);
    log_attach(counts_.attaches, site);
}

void PictureLayer::place_layer(const std::optional<host::Place>& place) {
    const Change scope(*this);
    ++(place ? counts_.places : counts_.hides);
    const std::uint32_t number = counts_.places + counts_.hides;
    if (place.has_value() != placement_.box().has_value() || number <= logged_places)
        platform::log_line("[quorvane mpv] picture: place {}: {}", number, place_text(place));
    placement_.place(place ? std::optional(pixels_of(*place)) : std::nullopt, scope.now);
}

void PictureLayer::on_layer_frame(const platform::ShownFrame& frame) {
    if (unseen_.exchange(false)) render_signal_.notify(Redraw::yes);  // it is no longer minimised
    const Change scope(*this);
    placement_.frame_shown(frame.backdrop, scope.now);
}

LayerCounts PictureLayer::counts() const {
    const std::scoped_lock lock(mutex_);
    return counts_;
}

Placement PictureLayer::placement() const {
    const std::scoped_lock lock(mutex_);
    return placement_;
}

void PictureLayer::on_span_over(std::function<void()> listener) {
    const std::scoped_lock lock(mutex_);
    span_over_.swap(listener);
}

std::optional<PicturePlace> PictureLayer::wanted() const {
    const std::scoped_lock lock(mutex_);
    if (!visuals_) return std::nullopt;
    if (site_.window->state().minimised) {
        unseen_ = true;
        // Asked again: if it came back before this was noted, nobody notifies.
        if (site_.window->state().minimised) return std::nullopt;
    }
    return placement_.wanted();
}

std::optional<PictureView> PictureLayer::view_of(platform::Size swap_chain) const {
    const std::scoped_lock lock(mutex_);
    const auto& box = placement_.box();
    if (!visuals_ || !box) return std::nullopt;
    const PictureShape now = shape();
    const bool spans = now.span && now.span->size == swap_chain;
    return PictureView{*box, fit_picture_rect(spans ? 0 : now.unit, swap_chain, box->size()),
                       fs_placement_step(now, swap_chain, place_of(*box), placement_.stretches_bars()),
                       site_.window->state().scale};
}

std::optional<platform::VsyncTiming> PictureLayer::vsync() const {
    const std::scoped_lock lock(mutex_);
    return visuals_ ? std::optional(site_.composition->vsync()) : std::nullopt;
}

void PictureLayer::show(std::shared_ptr<platform::SwapChain> swap_chain) {
    const Change scope(*this);
    swap_chain_ = std::move(swap_chain);
    placement_.swap_chain_shown(swap_chain_ ? swap_chain_->size() : platform::Size(), scope.now);
    if (swap_chain_) resize_trace().write("vchain {} committed", text_of(swap_chain_->size()));
}

PictureShape PictureLayer::shape() const {
    PictureShape shape = placement_.shape();
    shape.video = video_.get();
    return shape;
}

PictureLayer::Change::Change(PictureLayer& layer) : layer_(layer), lock_(layer.mutex_) {}

PictureLayer::Change::~Change() { layer_.carry_out(now); }

void PictureLayer::carry_out(Time now) {
    placement_.advance(now);
    // A commit brings a frame, also while the film is paused.
    if (visuals_ && (visuals_->update(placement_, shape(), swap_chain_) || placement_.waits_for_frames())) {
        placement_.trace_commit(now);
        site_.composition->commit();
    }

    const bool moved = std::exchange(notified_box_, placement_.box()) != placement_.box();
    const auto place = placement_.wanted();
    const bool appears = place && !notified_place_;  // frames were skipped while it was hidden
    if (std::exchange(notified_place_, place) != place || moved)
        render_signal_.notify(appears ? Redraw::yes : Redraw::no);

    if (const auto deadline = placement_.next_deadline(now)) wake_at(*deadline);
    const bool over = placement_.span_is_over(now);
    if (!std::exchange(span_over_reported_, over) && over && span_over_) span_over_();
}

void PictureLayer::wake_at(Time deadline) {
    if (!site_.system || (timer_ && *timer_ <= deadline)) return;
    timer_ = deadline;
    site_.system->post_at(deadline, [this, deadline] {
        const Change scope(*this);
        if (timer_ == deadline) timer_.reset();
    });
}

}  // namespace qv::windows
