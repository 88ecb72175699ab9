#include "src/windows/rz/window_sizing.h"

#include <algorithm>
#include <utility>

#include "host/module.h"
#include "src/home/switches.h"
#include "src/windows/layer/window_trace.h"
#include "src/windows/rz/sizing_rules.h"

namespace qv::windows {

namespace {

using namespace std::chrono_literals;
using platform::Clock;
using platform::Edge;
using platform::Rect;

constexpr auto button_poll_interval = 50ms;  // the desktop keeps the release to itself
constexpr auto step_timeout = 100ms;
constexpr auto arrival_timeout = 1s;
// A double click may have changed fullscreen, and its button may still be down when the size follows.
constexpr auto fullscreen_change_time = 500ms;
constexpr std::size_t max_notes = 1000;

void set_resizing(bool on) { host::emit_module_event("mpv", "resizing", JsonObject{{"on", on}}); }

}  // namespace

SizingSwitches SizingSwitches::from_environment() {
    const bool resizing = !home::switch_is_off("QVUI_RESIZING");
    return {.resizing = resizing,
            .waits_for_frames = resizing && home::rz_sync_level() >= 2,
            .slots = !home::switch_is_off("QVUI_RZ_PACE"),
            .aspect = !home::switch_is_on("QVUI_RZ_NOASPECT"),
            .shape_guard = !home::switch_is_off("QVUI_SHAPE_GUARD"),
            .wide_top_corners = !home::switch_is_off("QVUI_TOP_PRESS")};
}

WindowSizing::WindowSizing(host::Window& window, PictureLayer& layer, WindowMorph& morph)
    : window_(window), layer_(layer), morph_(morph) {}

bool WindowSizing::pointer_moved(const platform::PointerMoved& moved) {
    if (drag_ && drag_->edge != Edge::none) {
        // A move without the button: the release went elsewhere.
        if (!moved.dragging && !drag_->released_at) drag_->released_at = Clock::now();
        if (!drag_->released_at) drag_->pointer = moved.on_desktop;
        if (!step_) take_step();
        return false;
    }
    const auto cursor =
        cursor_of(sizing_zone_at(window_.window().state(), moved.position, switches.wide_top_corners));
    if (std::exchange(cursor_, cursor) != cursor) window_.window().set_cursor(cursor);
    return true;
}

bool WindowSizing::pointer_pressed(const platform::PointerPressed& pressed) {
    if (pressed.button != platform::PointerButton::left) return true;
    if (drag_ && drag_->edge != Edge::none) {
        if (pressed.pressed || drag_->released_at) return false;
        drag_->pointer = pressed.on_desktop;
        drag_->released_at = Clock::now();
        if (!step_) take_step();
        return false;
    }
    const platform::WindowState state = window_.window().state();
    const Edge edge = sizing_zone_at(state, pressed.position, switches.wide_top_corners);
    if (!pressed.pressed || edge == Edge::none) return true;
    if (drag_) end_drag();
    if (morph_.busy()) {
        morph_.give_up_morph();
        window_.window().post_event(platform::Resized{state.client.size(), state.scale, true});
    }
    begin_drag({edge, state.client, pressed.on_desktop, pressed.on_desktop, state.client});
    return false;
}

void WindowSizing::state_changed() {
    const platform::WindowState state = window_.window().state();
    const bool fills_screen = state.fullscreen || state.maximised;
    if (std::exchange(fills_screen_, fills_screen) != fills_screen) fills_screen_changed_at_ = Clock::now();
    // A window that has gone from under the pointer hears no release.
    if (drag_ && (fills_screen || state.minimised)) end_drag();
}

void WindowSizing::window_resized(const platform::Resized& resized) {
    const Time now = Clock::now();
    if (!drag_ && !resized.ours && !fills_screen_ &&
        now >= fills_screen_changed_at_ + fullscreen_change_time && window_.system().primary_button_down()) {
        begin_drag({});
        watch_button();
    }
    if (drag_ && drag_->edge == Edge::none && switches.waits_for_frames) begin_step(now);
    if (!step_) return window_.window().size_shown();
    step_->resized_at = now;
    awaits_frame_ = true;
    if (!switches.waits_for_frames) end_step_at(now);
}

void WindowSizing::watch_button() {
    window_.system().post_at(Clock::now() + button_poll_interval, [this] {
        if (!drag_ || drag_->edge != Edge::none) return;
        window_.system().primary_button_down() ? watch_button() : end_drag();
    });
}

void WindowSizing::begin_drag(const Drag& drag) {
    drag_ = drag;
    pacer_.begin_drag();
    layer_.change([](Placement& placement, Time) { placement.begin_drag(); });
    if (switches.resizing) set_resizing(true);
    push_drive_note("loop entered");
    resize_trace().add("enter");
}

void WindowSizing::end_drag() {
    drag_.reset();
    layer_.change([](Placement& placement, Time now) { placement.end_drag(now); });
    if (switches.resizing) set_resizing(false);
    push_drive_note("loop left");
    resize_trace().add("exit");
    resize_trace().write_out();
}

Rect WindowSizing::pulled_by_pointer(std::optional<double> aspect) const {
    const platform::Point distance{drag_->pointer.x - drag_->pressed_at.x,
                                   drag_->pointer.y - drag_->pressed_at.y};
    return pulled_rect(drag_->start, drag_->edge, distance, window_.window().state().least, aspect);
}

Rect WindowSizing::rect_for_pointer() const {
    const platform::WindowState state = window_.window().state();
    const Rect incoming = pulled_by_pointer(std::nullopt);
    if (!state.aspect || !switches.aspect || drag_->pointer == drag_->pressed_at) return incoming;
    const Rect shaped = pulled_by_pointer(state.aspect);
    const auto display = window_.system().displays().nearest(incoming);
    if (!display || !switches.shape_guard) return shaped;
    const Rect fit = fit_sizing_on_screen(shaped, incoming, drag_->edge, drag_->last, display->work_area);
    if (fit.width < state.least.width || fit.height < state.least.height) return drag_->last;
    if (fit != shaped) resize_trace().write("sizing kept on screen: fit {}", edges_of(shaped));
    return fit;
}

// The drag ends only when its last step has arrived, so that the picture follows that one too.
void WindowSizing::take_step() {
    const Rect next = rect_for_pointer();
    if (next == drag_->last) {
        if (!drag_->released_at) return;
        const bool arrived = window_.window().state().client.size() == next.size();
        const Time now = Clock::now();
        return arrived || now >= *drag_->released_at + arrival_timeout ? end_drag() : begin_step(now);
    }
    push_drive_note(fmt::format("sizing {}", sizing_code(drag_->edge)));
    resize_trace().write("sizing {} in {} out {}", sizing_code(drag_->edge),
                         edges_of(pulled_by_pointer(std::nullopt)), edges_of(next));
    drag_->last = next;
    begin_step(Clock::now());
    window_.window().set_client(next);
}

void WindowSizing::begin_step(Time now) {
    step_ = Step{now};
    end_step_at(now + step_timeout);
}

void WindowSizing::frame_shown(const platform::ShownFrame& frame) {
    if (awaits_frame_) window_.system().post([this, frame, at = Clock::now()] { step_shown(frame, at); });
}

void WindowSizing::step_shown(const platform::ShownFrame& frame, Time at) {
    if (!step_ || !step_->resized_at || !awaits_frame_ || frame.began < *step_->resized_at) return;
    awaits_frame_ = false;
    const SizePacer::Duration period = window_.composition()->vsync().period;
    const SizePacer::Duration idle = frame.began - *step_->resized_at;  // the wait for the refresh
    const SizePacer::Duration cost = at - step_->began - idle;
    const auto pause = switches.slots ? pacer_.probe_composition_timing(cost, period) : std::nullopt;
    if (!pause) {
        resize_trace().add("flushed");
        return end_step_at(at);
    }
    resize_trace().write("flushed slot {} period {:.2f} cost {:.1f} idle {:.1f}", pacer_.slot(),
                         period.count(), cost.count(), idle.count());
    end_step_at(step_->began +
                std::min<Clock::duration>(std::chrono::ceil<Clock::duration>(*pause), step_timeout));
}

void WindowSizing::end_step_at(Time time) {
    window_.system().post_at(time, [this, timer = ++step_timers_] {
        if (timer != step_timers_) return;
        step_.reset();
        awaits_frame_ = false;
        window_.window().size_shown();
        if (drag_ && drag_->edge != Edge::none) take_step();
    });
}

void WindowSizing::push_drive_note(std::string note) {
    if (notes_ && notes_->size() < max_notes) notes_->push_back(std::move(note));
}

std::vector<std::string> WindowSizing::take_drive_notes() {
    return std::exchange(notes_, std::vector<std::string>()).value_or(std::vector<std::string>());
}

}  // namespace qv::windows
