#include "src/windows/morph/window_morph.h"

#include <cmath>
#include <utility>

#include "platform/environment.h"
#include "platform/log.h"
#include "src/home/switches.h"
#include "src/windows/layer/window_trace.h"

namespace qv::windows {

namespace {

using namespace std::chrono_literals;
using platform::Clock;
using platform::log_line;
using platform::Rect;
using platform::to_ms;

constexpr auto swap_chain_timeout = 150ms;
constexpr auto arrival_timeout = 1s;

}  // namespace

WindowMorph::WindowMorph(host::Window& window, PictureLayer& layer)
    : window_(window),
      layer_(layer),
      enabled_(!home::switch_is_off("QVUI_MORPH")),
      synced_(platform::environment_text("QVUI_MORPH_SYNC") != "handler"),
      may_ease_out_(platform::environment_text("QVUI_MORPH_EASE") != "inout"),
      logs_(home::switch_is_on("QVUI_MORPH_LOG")) {}

void WindowMorph::set_next_ease(std::string_view kind) {
    unclamped_next_ = kind == "past";
    ease_out_next_ = may_ease_out_ && (kind == "past" || kind == "out");
}

std::optional<host::Place> WindowMorph::start_mini_morph(const MorphRequest& request) {
    const MorphCurve curve =
        std::exchange(ease_out_next_, false) ? MorphCurve::ease_out : MorphCurve::ease_in_out;
    const bool unclamped = std::exchange(unclamped_next_, false);
    const platform::WindowState state = window_.window().state();
    if (!enabled_ || run_ || state.minimised || state.maximised || state.fullscreen) return std::nullopt;
    const auto target = morph_target(request, unclamped, state, window_.system().displays());
    if (!target || target == state.frame || !std::isfinite(request.ms) || request.ms <= 0)
        return std::nullopt;

    const Rect client = client_inside(*target, state);
    const auto final_size = request.grow ? std::optional(client.size()) : std::nullopt;
    if (!layer_.change([&](Placement& placement, Time) { return placement.morph_accepts(final_size); }))
        return std::nullopt;
    run_ = Run{.from = state.client,
               .to = client,
               .duration = decltype(Run::duration)(request.ms),
               .curve = curve,
               .grow = request.grow,
               .accepted_at = Clock::now(),
               .last = state.client};
    busy_ = true;
    window_.window().suspend_aspect(true);
    step_at_next_refresh();
    const double units = 1 / desktop_scale(state);
    return PictureTransform{.scale_x = units, .scale_y = units}.apply(*target);
}

void WindowMorph::step_at_next_refresh() {
    const platform::VsyncTiming vsync = window_.composition()->vsync();
    window_.system().post_at(vsync.blank + vsync.period, [this, timer = ++timers_] {
        if (run_ && timer == timers_) step();
    });
}

bool WindowMorph::swap_chain_ready(Time now) {
    if (run_->started_at) return true;
    if (run_->grow && layer_.placement().swap_chain_size() != run_->to.size() &&
        now < run_->accepted_at + swap_chain_timeout)
        return false;
    run_->started_at = now;
    if (logs_) {
        log_line("[quorvane morph] chain ready after {:.1f} ms, eased {}",
                 to_ms(now) - to_ms(run_->accepted_at), run_->curve == MorphCurve::ease_out);
    }
    return true;
}

void WindowMorph::step() {
    const Time now = Clock::now();
    if (!swap_chain_ready(now)) return step_at_next_refresh();
    const auto elapsed = now - *run_->started_at;
    const auto period = window_.composition()->vsync().period;
    if (run_->last == run_->to) {
        // The desktop may put the window elsewhere, so only the size counts.
        const bool arrived = window_.window().state().client.size() == run_->to.size();
        if (arrived || now > run_->last_at + arrival_timeout) return end(true);
    }

    // A step is seen one refresh after it was taken.
    const Rect next = morph_step(run_->from, run_->to, (elapsed + period) / run_->duration, run_->curve);
    if (std::exchange(run_->last, next) != next) {
        window_.window().set_client(next);
        run_->last_at = now;
        ++run_->steps;
    }
    if (logs_) {
        log_line("[quorvane morph] {:.1f} step {} set {:.2f} ms", to_ms(now) - to_ms(*run_->started_at),
                 text_of(next), platform::now_ms() - to_ms(now));
    }
    step_at_next_refresh();
}

bool WindowMorph::window_resized(const platform::Resized& resized) {
    if (!run_) return true;
    if (!resized.ours) {
        give_up_morph();
        return true;
    }
    if (!synced_) step();
    return false;
}

void WindowMorph::give_up_morph() {
    if (!run_) return;
    if (logs_) log_line("[quorvane morph] given up: a size change not of ours");
    end(false);
}

void WindowMorph::end(bool report_size) {
    const Run run = *std::exchange(run_, std::nullopt);
    const platform::WindowState state = window_.window().state();
    layer_.change([](Placement& placement, Time now) { placement.end_morph(now); });
    window_.window().suspend_aspect(false);
    if (logs_) {
        log_line("[quorvane morph] end after {:.1f} ms, {} steps, client {}",
                 platform::now_ms() - to_ms(run.started_at.value_or(run.accepted_at)), run.steps,
                 text_of(state.client.size()));
    }
    busy_ = false;
    if (report_size) window_.window().post_event(platform::Resized{state.client.size(), state.scale, true});
}

}  // namespace qv::windows
