#include "src/windows/render/layer_swap_chains.h"

#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/numbers.h"
#include "platform/log.h"
#include "src/home/switches.h"

namespace qv::windows {

namespace {

using namespace std::chrono_literals;
using platform::Clock;
using platform::log_line;
using platform::Size;
using platform::SwapChain;

// mpv's first frames after its options changed may still have the old colours.
constexpr auto colours_settle = 200ms;
constexpr auto longest_wait_for_colours = 1s;

bool releases_when_idle(OutputRoute route) {
    return route != OutputRoute::ux_layer && route != OutputRoute::layer &&
           !home::switch_is_on("QVUI_IDLE_RING");
}

}  // namespace

Size swap_chain_size(OutputRoute route, Size place, Size film) {
    const bool window_scales = route == OutputRoute::split || route == OutputRoute::video;
    if (!window_scales || place.empty() || film.empty()) return place;
    const double fitted = std::min<double>(place.width, double{1} * place.height * film.width / film.height);
    const double scale = std::min(1.0, film.width / fitted);
    if (scale >= 0.999) return place;
    return {std::max(2, round_to_integer<int>(place.width * scale)),
            std::max(2, round_to_integer<int>(place.height * scale))};
}

LayerSwapChains::LayerSwapChains(PlayerState& player, platform::GraphicsDevice* device)
    : player_(player), device_(device), releases_when_idle_(releases_when_idle(player.route)) {
    player_.picture.in_memory = !device;
    player_.control_signal.notify();
}

LayerSwapChains::~LayerSwapChains() { release(); }

void LayerSwapChains::release() {
    if (swap_chain_) swap_chain_->on_redraw(nullptr);
    swap_chain_.reset();
    new_colours_since_.reset();
    player_.layer.clear();
}

LayerKind LayerSwapChains::wanted_kind() const {
    const auto display = player_.display.get();
    if (!display) return LayerKind::sdr;
    const LayerKind kind = layer_target(player_, *display).kind;
    return kind == LayerKind::undecided ? LayerKind::sdr : kind;
}

Result<SwapChain*> LayerSwapChains::swap_chain() {
    const auto place = player_.layer.wanted();
    visible_ = place.has_value();
    settles_at_.reset();
    if (releases_when_idle_ && player_.picture.size.load().empty()) {
        if (swap_chain_) {
            release();
            player_.picture.render_stats.swap_chain_size = Size();
            log_line("[quorvane mpv] ring dropped: no picture");
        }
        return nullptr;
    }
    if (!place) return nullptr;
    const Size size = swap_chain_size(player_.route, place->size, player_.picture.size);
    const LayerKind kind = wanted_kind();
    if (!swap_chain_) {
        QV_TRY(make(size, kind));
    } else if (kind != kind_) {
        QV_TRY(make(swap_chain_->size(), kind));
        new_colours_since_ = Clock::now();
    } else if (size != swap_chain_->size()) {
        if (Clock::now() < place->settles_at) {
            settles_at_ = place->settles_at;
        } else {
            QV_TRY(make(size, kind));
        }
    }
    return swap_chain_.get();
}

Result<> LayerSwapChains::make(Size size, LayerKind kind) {
    const bool hdr = kind == LayerKind::hdr10;
    QV_TRY(auto swap_chain, !device_ ? SwapChain::in_memory(size)
                            : hdr    ? SwapChain::drawn(*device_, size, platform::PixelFormat::rgb10a2,
                                                        platform::ColourSpace::hdr10)
                                     : SwapChain::drawn(*device_, size));
    if (swap_chain_) swap_chain_->on_redraw(nullptr);
    swap_chain_ = std::move(swap_chain);
    swap_chain_->on_redraw([&signal = player_.render_signal] { signal.notify(Redraw::yes); });
    kind_ = kind;
    shown_ = false;
    ++player_.picture.render_stats.swap_chains;
    log_line("[quorvane mpv] picture: {}x{} {}", size.width, size.height,
             hdr ? "R10G10B10A2, HDR10" : "B8G8R8A8, sRGB (8-bit)");
    home::log_start_mark(fmt::format("chain {}x{}", size.width, size.height));
    if (player_.picture.render_chain_kind.exchange(kind) != kind) player_.control_signal.notify();
    return {};
}

// Until then the window keeps the old colours.
LayerSwapChains::Time LayerSwapChains::colours_ready_at() const {
    const Time latest = *new_colours_since_ + longest_wait_for_colours;
    const ConfirmedTarget target = player_.picture.confirmed_mpv_target.get();
    if (target.kind != kind_ || !target.since) return latest;
    return std::min(latest, *target.since + colours_settle);
}

std::optional<LayerSwapChains::Time> LayerSwapChains::redraw_at() const {
    if (!visible_) return std::nullopt;
    return new_colours_since_ ? colours_ready_at() : settles_at_;
}

void LayerSwapChains::hand_over() {
    if (shown_) return;
    if (new_colours_since_) {
        const Time now = Clock::now();
        if (now < colours_ready_at()) return;
        const auto waited = std::chrono::duration_cast<std::chrono::milliseconds>(now - *new_colours_since_);
        log_line("[quorvane mpv] picture: chain of the other kind shown after {} ms{}", waited.count(),
                 waited < longest_wait_for_colours ? "" : " (mpv's target not confirmed)");
        new_colours_since_.reset();
    }
    player_.layer.show(swap_chain_);
    shown_ = true;
}

}  // namespace qv::windows
