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

namespace {

// The "flags" of a traced change: what it leaves as it was.
constexpr unsigned keeps_size = 0x1;
constexpr unsigned keeps_position = 0x2;
constexpr int bits_per_pixel = 32;  // the "wparam" of a traced change of displays

// X11 reports a change once it is made, so the stages "in" and "out" enclose our own handling of it.
void trace_window_pos_change(platform::Window& window, unsigned flags, std::string_view stage) {
    if (!fullscreen_trace().on()) return;
    const platform::Rect frame = window.state().frame;
    fullscreen_trace().write("changing-{} {},{} {} flags {:#06x}", stage, frame.x, frame.y,
                             text_of(frame.size()), flags);
}

void trace_window_pos_changed(platform::Window& window, unsigned flags) {
    if (!fullscreen_trace().on() && !resize_trace().on()) return;
    trace_window_pos_change(window, flags, "out");
    const platform::WindowState state = window.state();
    fullscreen_trace().write("changed {},{} {} flags {:#06x} rect {} client {},{}", state.frame.x,
                             state.frame.y, text_of(state.frame.size()), flags, edges_of(state.frame),
                             state.client.x, state.client.y);
    resize_trace().write("poschanged {}", edges_of(state.frame));
}

// The "wparam" of a traced size.
int size_kind(const platform::WindowState& state) {
    if (state.minimised) return 1;
    return state.maximised ? 2 : 0;
}

// The "wparam" of a traced scale: the dots per inch of each axis, in 16 bits each.
std::uint32_t dpi_pair(double scale) {
    const std::uint32_t dpi = round_to_integer<std::uint16_t>(scale * 96);
    return dpi << 16U | dpi;
}

}  // namespace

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
      pointer_(window, sizing_),
      scale_(window.window().state().scale) {}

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
    if (std::holds_alternative<DisplaysChanged>(event))
        fullscreen_trace().write("displaychange wparam {}", bits_per_pixel);
    return true;
}

// The picture comes last: how it follows depends on whether a morph has ended or a drag begun.
bool WindowEffects::window_resized(const platform::Resized& resized) {
    // A morph posts its last size, and a newer one from the desktop may overtake it.
    const platform::WindowState state = window_.window().state();
    if (resized.size != state.client.size()) return false;
    if (std::exchange(scale_, resized.scale) != resized.scale)
        fullscreen_trace().write("dpichanged wparam {}", dpi_pair(resized.scale));
    trace_window_pos_change(window_.window(), keeps_position, "in");
    const bool passes = morph_.window_resized(resized);
    sizing_.window_resized(resized);
    if (passes) {
        fullscreen_trace().write("size wparam {} {},{}", size_kind(state), resized.size.width,
                                 resized.size.height);
    } else {
        fullscreen_trace().write("size withheld {}", text_of(resized.size));
    }
    player_->layer.change(
        [&](Placement& placement, auto now) { placement.window_resized(resized.size, now); });
    trace_window_pos_changed(window_.window(), keeps_position);
    return passes;
}

void WindowEffects::window_moved(platform::Point position) {
    trace_window_pos_change(window_.window(), keeps_size, "in");
    fullscreen_trace().write("move wparam 0 {},{}", position.x, position.y);
    player_->layer.change([&](Placement& placement, auto now) { placement.window_moved(position, now); });
    trace_window_pos_changed(window_.window(), keeps_size);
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
