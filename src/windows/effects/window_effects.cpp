#include "src/windows/effects/window_effects.h"

#include <utility>

#include "base/numbers.h"
#include "host/picture_surface.h"
#include "platform/log.h"
#include "src/home/switches.h"
#include "src/windows/backdrop/glass_settings.h"
#include "src/windows/layer/picture_log.h"
#include "src/windows/layer/window_trace.h"
#include "src/windows/rz/drives.h"

namespace qv::windows {

WindowEffects& WindowEffects::install(std::shared_ptr<PlayerState> player, host::Window& window) {
    const std::shared_ptr<WindowEffects> effects(new WindowEffects(std::move(player), window));
    window.set_filter(effects);
    if (window.picture_surface() && glass_mode_is_slang()) effects->watch_glass();
    if (effects->sizing_.switches.resizing) start_test_drives(effects->pointer_);
    return *effects;
}

WindowEffects::WindowEffects(std::shared_ptr<PlayerState> player, host::Window& window)
    : player_(std::move(player)),
      window_(window),
      glide_(*player_, window),
      morph_(window, player_->layer),
      sizing_(window, player_->layer, morph_),
      pointer_(window, sizing_) {}

void WindowEffects::watch_glass() {
    const auto backdrop_on_shown = [this](const host::PictureSurface::State& state) {
        if (home::glass_log_on()) {
            platform::log_line("[quorvane backdrop] t={:.1f} picture {} (shown {})", platform::now_ms(),
                               state.read ? "read" : "unread", state.shown);
        }
        player_->layer.change(
            [&](Placement& placement, auto) { placement.jump_cover.set_glass_read(state.read); });
        player_->render_signal.notify();
    };
    window_.picture_surface()->listen({backdrop_on_shown, log_dropped_picture});
}

bool WindowEffects::pass(const platform::WindowEvent& event) {
    using namespace platform;
    if (const auto* resized = std::get_if<Resized>(&event)) return window_resized(*resized);
    if (const auto* moved = std::get_if<PointerMoved>(&event)) return sizing_.pointer_moved(*moved);
    if (const auto* pressed = std::get_if<PointerPressed>(&event)) return sizing_.pointer_pressed(*pressed);
    if (std::holds_alternative<PointerLeft>(event))
        return !pointer_.read_pointer_override() && !sizing_.dragging();
    if (const auto* moved = std::get_if<Moved>(&event)) window_moved(moved->position);
    if (std::holds_alternative<StateChanged>(event)) sizing_.state_changed();
    return true;
}

// The picture comes last: how it follows depends on whether a morph has ended or a drag begun.
bool WindowEffects::window_resized(const platform::Resized& resized) {
    // A morph posts its last size, and a newer one from the desktop may overtake it.
    if (resized.size != window_.window().state().client.size()) return false;
    const bool passes = morph_.window_resized(resized);
    sizing_.window_resized(resized);
    fullscreen_trace().write("size {}{}", passes ? "" : "withheld ", text_of(resized.size));
    resize_trace().write("poschanged {}", edges_of(window_.window().state().frame));
    player_->layer.change(
        [&](Placement& placement, auto now) { placement.window_resized(resized.size, now); });
    return passes;
}

void WindowEffects::window_moved(platform::Point position) {
    fullscreen_trace().write("move {},{}", position.x, position.y);
    player_->layer.change([&](Placement& placement, auto) { placement.window_moved(position); });
}

void WindowEffects::frame(const platform::ShownFrame& frame) {
    sizing_.frame_shown(frame);
    fullscreen_trace().write("frame {} {}", frame.number, text_of(frame.size));
    if (home::glass_log_on()) {
        platform::log_line("[quorvane glass-sync] t={:.1f} page frame {} picture {}", platform::now_ms(),
                           frame.number, optional_text(frame.backdrop));
    }
}

}  // namespace qv::windows
