#include "src/windows/layer/picture_layer.h"

#include <fmt/core.h>

#include <algorithm>
#include <string>
#include <utility>

#include "base/numbers.h"
#include "platform/log.h"
#include "src/windows/layer/picture_log.h"
#include "src/windows/layer/window_trace.h"

namespace qv::windows {

namespace {

// An element that is there at all gets a pixel.
platform::Rect pixels_of(const host::Place& place) {
    return {round_to_integer<int>(place.x), round_to_integer<int>(place.y),
            std::max(round_to_integer<int>(place.width), 1),
            std::max(round_to_integer<int>(place.height), 1)};
}

std::string text_of(const std::optional<host::Place>& place) {
    if (!place) return "none";
    return fmt::format("{}x{} at {},{}", place->width, place->height, place->x, place->y);
}

std::string text_of(const std::optional<platform::Rect>& box) {
    if (!box) return "none";
    return fmt::format("{}x{} at {},{}", box->width, box->height, box->x, box->y);
}

class HostLayer final : public host::Layer {
public:
    explicit HostLayer(PictureLayer& picture) : picture_(picture) {}
    void attach(const host::LayerSite& site) override { picture_.attach_layer(site); }
    void place(const std::optional<host::Place>& place, double) override { picture_.place_layer(place); }
    void frame(const platform::ShownFrame& frame) override {
        window_frame_timing_hook(frame);
        picture_.layer_page_frame();
    }

private:
    PictureLayer& picture_;
};

}  // namespace

std::unique_ptr<host::Layer> PictureLayer::video_layer_factory() {
    return std::make_unique<HostLayer>(*this);
}

void PictureLayer::attach_layer(const host::LayerSite& site) {
    const std::scoped_lock lock(mutex_);
    ++counts_.attaches;
    counts_.no_composition = site.composition == nullptr;
    window_ = site.window;
    composition_ = site.composition;
    parent_ = site.parent;
    picture_ = hang_up();
    platform::log_line("[quorvane mpv] picture: attach {}: {}", counts_.attaches,
                       composition_ ? "the window shows pictures" : "the window can show no pictures");
}

void PictureLayer::place_layer(const std::optional<host::Place>& place) {
    {
        const std::scoped_lock lock(mutex_);
        ++(place ? counts_.places : counts_.hides);
        const std::uint32_t number = counts_.places + counts_.hides;
        const bool turned = place.has_value() != box_.has_value();
        if (turned || number <= 6) {
            platform::log_line("[quorvane mpv] picture: place {}: {}", number, text_of(place));
        }
        const auto before = std::exchange(box_, place ? std::optional(pixels_of(*place)) : std::nullopt);
        if (Trace& trace = fullscreen_trace(); trace.on()) {
            trace.add(fmt::format("place {} -> {}", text_of(before), text_of(box_)));
        }
        if (!before) {
            resized_at_ = {};
        } else if (box_ && box_->size() != before->size()) {
            resized_at_ = platform::Clock::now();
        }
        if (picture_ && box_) {
            arrange(*picture_);
        } else {
            if (picture_) parent_->remove(*picture_);
            picture_ = hang_up();
        }
    }
    render_signal_.notify(Redraw::yes);
}

void PictureLayer::layer_page_frame() {
    if (unseen_.exchange(false)) render_signal_.notify(Redraw::yes);
}

LayerCounts PictureLayer::counts() const {
    const std::scoped_lock lock(mutex_);
    return counts_;
}

std::optional<PicturePlace> PictureLayer::wanted() const {
    const std::scoped_lock lock(mutex_);
    if (!composition_ || !box_) return std::nullopt;
    if (window_->state().minimised) {
        unseen_ = true;
        // Asked again: if it came back before this was noted, nobody notifies.
        if (window_->state().minimised) return std::nullopt;
    }
    return PicturePlace{box_->size(), resized_at_};
}

std::optional<platform::VsyncTiming> PictureLayer::vsync() const {
    const std::scoped_lock lock(mutex_);
    return composition_ ? std::optional(composition_->vsync()) : std::nullopt;
}

void PictureLayer::show(std::shared_ptr<platform::SwapChain> swap_chain, platform::Size made_for) {
    const std::scoped_lock lock(mutex_);
    swap_chain_ = std::move(swap_chain);
    made_for_ = made_for;
    if (!composition_) return;
    // The new visual comes complete, above the old one: a commit by somebody else may show any step.
    const auto old = std::exchange(picture_, hang_up());
    if (old) parent_->remove(*old);
    composition_->commit();
    if (Trace& trace = resize_trace(); swap_chain_ && trace.on()) {
        trace.add(
            fmt::format("vchain {}x{} committed", swap_chain_->size().width, swap_chain_->size().height));
    }
}

void PictureLayer::clear() { show(nullptr, {}); }

// A visual for the present swap chain in its place; nothing when there is nothing to see.
std::shared_ptr<platform::Visual> PictureLayer::hang_up() const {
    if (!composition_ || !swap_chain_ || !box_) return nullptr;
    auto picture = composition_->create_visual();
    picture->set_content(swap_chain_);
    arrange(*picture);
    parent_->add(picture);
    return picture;
}

// In the middle of the box, as large as it fits.
void PictureLayer::arrange(platform::Visual& picture) const {
    const double fit = std::min(static_cast<double>(box_->width) / made_for_.width,
                                static_cast<double>(box_->height) / made_for_.height);
    const double width = fit * made_for_.width;
    const double height = fit * made_for_.height;
    picture.set_offset(box_->x + (box_->width - width) / 2, box_->y + (box_->height - height) / 2);
    picture.set_scale(width / swap_chain_->size().width, height / swap_chain_->size().height);
}

}  // namespace qv::windows
