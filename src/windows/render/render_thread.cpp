#include "src/windows/render/render_thread.h"

#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "base/numbers.h"
#include "host/module.h"
#include "platform/environment.h"
#include "platform/graphics.h"
#include "platform/log.h"
#include "src/home/switches.h"
#include "src/windows/backdrop/backdrop_pass.h"
#include "src/windows/layer/window_trace.h"
#include "src/windows/pace/frame_pacing.h"
#include "src/windows/playback/kept_force_window.h"
#include "src/windows/playback/player_state.h"
#include "src/windows/render/layer_swap_chains.h"
#include "src/windows/render/mpv_renderer.h"

namespace qv::windows {

namespace {

using namespace std::chrono_literals;
using platform::Clock;
using platform::log_line;
using platform::SwapChain;

constexpr auto pause_after_failure = 20ms;
constexpr auto turn_timeout = 2s;
constexpr int max_retries = 3;  // in a row
// Failures share one count of lines for a thread's life.
constexpr int max_logged_failures = 20;
constexpr int max_logged_render_errors = 5;
constexpr auto nothing_to_show_on_interval = 2s;  // between two such lines
constexpr auto rest = 150ms;                      // longer than mpv ever leaves between two frames of a film

// What draws, and what is drawn into. Made anew when the graphics card was lost.
struct RenderResources {
    std::unique_ptr<platform::GraphicsDevice> device;  // none when the frames are drawn in memory
    std::optional<platform::GraphicsDevice::Use> use;
    // Its end may wait for a disk that has gone silent. The others are gone by then.
    std::unique_ptr<MpvRenderer> renderer;
    std::unique_lock<std::timed_mutex> turn;  // at the window
    std::optional<LayerSwapChains> swap_chains;
    std::unique_ptr<BackdropPass> backdrop;  // none without glass
};

Result<std::unique_ptr<RenderResources>> make_resources(const CoreTask& task, bool with_device) {
    auto resources = std::make_unique<RenderResources>();
    if (with_device) {
        QV_TRY(resources->device, platform::GraphicsDevice::create());
        QV_TRY(auto use, resources->device->use());
        resources->use.emplace(std::move(use));
    }
    QV_TRY(resources->renderer,
           MpvRenderer::create(task.mpv, task.player.render_signal, resources->device.get()));
    resources->turn = std::unique_lock(task.player.swap_chains, turn_timeout);
    if (!resources->turn) return fail("the last film's picture stays: the graphics card does not answer");
    resources->swap_chains.emplace(task.player, resources->device.get());
    resources->backdrop = BackdropPass::create(task.player, resources->device.get());
    log_line("[quorvane mpv] render context ({}); route {}",
             with_device ? resources->device->name() : "in memory", route_name(task.player.route));
    return resources;
}

Result<std::unique_ptr<RenderResources>> make_best_resources(const CoreTask& task) {
    if (wants_device()) {
        auto resources = make_resources(task, true);
        if (resources || task.stop.stop_requested()) return resources;
        log_line("[quorvane mpv] drawing without the graphics card: {}", resources.error().message());
    }
    return make_resources(task, false);
}

// QVUI_PACE_LOG=1: a line every 5 s about the frames that followed the display.
class PaceLog {
public:
    void look(const PictureState& picture, Clock::duration average) {
        const auto now = Clock::now();
        if (!on_ || now - since_ < 5s) return;
        const std::uint64_t slots = picture.render_stats.slots;
        const std::uint64_t lost = picture.render_stats.lost_refreshes;
        const std::uint64_t late = picture.render_stats.late_slots;
        log_line("[quorvane pace] {:.1f} s: turns {} lost {} late {} render {:.2f} ms blending {}",
                 std::chrono::duration<double>(now - since_).count(), slots - slots_, lost - lost_,
                 late - late_, std::chrono::duration<double, std::milli>(average).count(),
                 picture.frame_blending_active.load());
        since_ = now;
        slots_ = slots;
        lost_ = lost;
        late_ = late;
    }

private:
    const bool on_ = home::switch_is_on("QVUI_PACE_LOG");
    Clock::time_point since_ = Clock::now();
    std::uint64_t slots_ = 0;
    std::uint64_t lost_ = 0;
    std::uint64_t late_ = 0;
};

class RenderLoop {
public:
    RenderLoop(const CoreTask& task, std::unique_ptr<RenderResources> resources)
        : task_(task),
          player_(task.player),
          counts_(task.player.picture.render_stats),
          resources_(std::move(resources)) {}

    void run() {
        while (!task_.stop.stop_requested()) {
            const auto redraw_at = resources_->swap_chains->redraw_at();
            player_.render_signal.wait(redraw_at ? platform::Deadline(*redraw_at)
                                                 : platform::Deadline::never());
            const auto done = turn(redraw_at && Clock::now() >= *redraw_at);
            if (done) {
                retries_ = 0;
            } else if (!recover(done.error())) {
                return;
            }
        }
    }

private:
    Result<> turn(bool due) {
        const bool new_frame = resources_->renderer->has_new_frame();
        // A paused film brings no other.
        if (resources_->renderer->missed_frame()) player_.render_signal.notify(Redraw::yes);
        const std::unique_lock drawing(player_.drawing, std::try_to_lock);
        auto swap_chain = drawing ? resources_->swap_chains->swap_chain() : nullptr;
        SwapChain* const target = swap_chain.value_or(nullptr);
        const bool for_glass = drawing && backdrop() && backdrop()->tend_backdrop_reader(target);
        const bool redraw = target && (player_.render_signal.take_redraw() || due || for_glass ||
                                       resources_->swap_chains->needs_first_frame());
        if (!new_frame && !redraw) return swap_chain ? Result<>() : fail(swap_chain.error());

        const NextFrame next = resources_->renderer->next();
        // mpv counts on each frame to stand for its time, also while the window changes.
        if (new_frame && next.follows_display) pace();
        const bool nothing_new = next.repeated && !player_.picture.frame_blending_active && !redraw;
        if (!target || nothing_new) {
            if (!target) log_nothing_to_show_on();
            skip();
            return swap_chain ? Result<>() : fail(swap_chain.error());
        }
        const bool timed = new_frame && !next.follows_display;
        return draw(*target, timed ? std::optional(next.due) : std::nullopt, redraw);
    }

    // Null also while the frames have other colours than the window shows.
    BackdropPass* backdrop() const {
        return resources_->swap_chains->has_shown_colours() ? resources_->backdrop.get() : nullptr;
    }

    Result<> present(SwapChain& swap_chain) {
        const auto held = backdrop() ? backdrop()->glass_sync_present() : std::unique_lock<std::mutex>();
        QV_TRY(with_context(swap_chain.present(), "layer present"));
        resources_->swap_chains->hand_over();
        return {};
    }

    void skip() {
        resources_->renderer->skip();
        resources_->renderer->shown();
        ++counts_.skipped;
    }

    // Only in the routes `split`, `video` and `element`, which are for finding faults.
    void log_nothing_to_show_on() {
        if (player_.route == OutputRoute::ux_layer || player_.route == OutputRoute::layer) return;
        const auto now = Clock::now();
        if (now - nothing_to_show_on_logged_ <= nothing_to_show_on_interval) return;
        if (player_.layer.wanted()) return;  // it is only the swap chain that is missing
        nothing_to_show_on_logged_ = now;
        const auto box = player_.layer.placement().box();
        const platform::Size element = box ? box->size() : platform::Size();
        log_line("[quorvane mpv] nothing to show on: element {}x{} visible false display known {}",
                 element.width, element.height, player_.display.get().has_value());
    }

    // Presents at `due`, or at once. An error of mpv's own is no failure of the turn: the same frame would
    // fail again, so the next one is waited for.
    Result<> draw(SwapChain& swap_chain, std::optional<Clock::time_point> due, bool redraw) {
        auto canvas = swap_chain.begin();
        if (!canvas) {
            ++counts_.slot_timeouts;
            return fail(canvas.error());
        }
        const auto began = Clock::now();
        player_.render_watch.begin();
        const auto drawn = resources_->renderer->draw(*canvas, swap_chain.format());
        player_.render_watch.end();
        if (!drawn) {
            ++counts_.render_errors;
            log_failure(drawn.error(), max_logged_render_errors);
        } else if (*drawn == Drawn::withheld && !redraw) {  // the last frame stays meanwhile
            resources_->renderer->shown();
            ++counts_.skipped;
            return {};
        }
        if (drawn && backdrop()) backdrop()->backdrop_read_copy(*canvas, swap_chain.format());
        if (due) std::this_thread::sleep_until(*due);
        if (!swap_at_present_) resources_->renderer->shown();

        const auto presented = present(swap_chain);
        if (!due) average_ = (7 * average_ + (Clock::now() - began)) / 8;
        if (swap_at_present_) resources_->renderer->shown();
        if (!presented) {
            ++counts_.present_errors;
            return presented;
        }
        count(*canvas);
        return {};
    }

    void log_failure(const Error& error, int max_lines) {
        if (logged_failures_ >= max_lines) return;
        ++logged_failures_;
        log_line("[quorvane mpv] {}", error.message());
    }

    // "pc" counts the swap chain's presents. "prc" and "src" are the display's numbers for the refresh that
    // brought the window's last frame, and for its last refresh, which was at the time "sync". The mode is 0
    // for a composed frame and 1 for one that was drawn into the window itself.
    void trace_present(const platform::Canvas& canvas) const {
        host::Window* const window = player_.window;
        if (!resize_trace().on() || !window || !window->composition()) return;
        const platform::VsyncTiming vsync = window->composition()->vsync();
        const auto since_frame = std::max(vsync.blank - window->composition()->last_frame().at, {});
        const std::uint64_t refresh = vsync.count.value_or(0);
        const auto refreshes_since =
            std::min(static_cast<std::uint64_t>(since_frame / vsync.period), refresh);
        resize_trace().write("vpresent {} stats {} pc {} prc {} src {} sync {:.3f} mode {}",
                             text_of(canvas.size), vsync.count.has_value(), presents_of_swap_chain_,
                             refresh - refreshes_since, refresh, platform::to_ms(vsync.blank),
                             optional_text(std::optional(canvas.upside_down ? 1 : 0)));
    }

    void count(const platform::Canvas& canvas) {
        const platform::Size size = canvas.size;
        ++counts_.presented;
        counts_.swap_chain_size = size;
        PictureState& picture = player_.picture;
        if (picture.presents_counting) ++picture.picture_present_count;
        const std::uint64_t swap_chains = counts_.swap_chains;
        presents_of_swap_chain_ =
            std::exchange(last_swap_chain_, swap_chains) == swap_chains ? presents_of_swap_chain_ + 1 : 1;
        trace_present(canvas);
        const bool restarted = picture.restarted && picture.restarted.exchange(false);
        if (presents_of_swap_chain_ < 4 || restarted) {
            home::log_start_mark(fmt::format("present {} of chain {}x{}{}", presents_of_swap_chain_,
                                             size.width, size.height,
                                             restarted ? " (first after playback-restart)" : ""));
        }
    }

    // Sleeps until a frame that follows the display may be drawn.
    void pace() {
        // The first one after a rest, such as that of a seek, is awaited by the viewer.
        const auto last_turn = std::exchange(last_turn_, Clock::now());
        if (last_turn_ - last_turn > rest) return;
        const auto vsync = player_.layer.vsync();
        if (!vsync) {
            std::this_thread::sleep_for(period_ * read_pace_divisor());
            return;
        }
        period_ = vsync->period;
        const auto slot = pacer_.next_vsync_slot(Clock::now(), vsync->blank, vsync->period, average_);
        ++counts_.slots;
        counts_.lost_refreshes += static_cast<std::uint64_t>(slot.skipped);
        counts_.late_slots += slot.late ? 1 : 0;
        pace_log_.look(player_.picture, average_);
        std::this_thread::sleep_until(slot.wake);
    }

    // False when there will be no more frames.
    bool recover(const Error& error) {
        log_failure(error, max_logged_failures);
        if (error.kind() == ErrorKind::closed) return replace_resources();
        if (retries_ < max_retries) {
            ++retries_;
            std::this_thread::sleep_for(pause_after_failure);
            player_.render_signal.notify(Redraw::yes);  // a film that stands still brings no other frame
        }
        return true;
    }

    // Without a render context mpv turns the video track and `force-window` off, or ends a film that has no
    // sound.
    bool replace_resources() {
        const bool had_picture = !player_.picture.size.load().empty();
        const std::string force_window = task_.kept_force_window.value();
        resources_.reset();
        auto resources = make_best_resources(task_);
        if (!resources) {
            const std::string text = "the film goes on without its picture: " + resources.error().message();
            log_line("[quorvane mpv] {}", text);
            // See src/windows/playback/kept_force_window.h.
            task_.mpv.command_later({"set", "vo", "null"});
            task_.mpv.command_later({"set", "force-window", "yes"});
            host::emit_module_event("mpv", "event", JsonObject{{"event", "render-failed"}, {"error", text}});
            return false;
        }
        resources_ = *std::move(resources);
        if (had_picture) task_.mpv.command_later({"cycle", "vid"});
        task_.mpv.command_later({"set", "force-window", force_window.c_str()});
        return true;
    }

    const CoreTask& task_;
    PlayerState& player_;
    RenderStats& counts_;
    std::unique_ptr<RenderResources> resources_;
    const bool swap_at_present_ = platform::environment_text("QVUI_SWAP_AT") == "present";
    FramePacer pacer_;
    Clock::time_point last_turn_;  // of frames that follow the display
    PaceLog pace_log_;
    Clock::duration period_ = 16'666'667ns;  // of the display, as last known
    Clock::duration average_{};              // that drawing a frame takes
    std::uint64_t last_swap_chain_ = 0;
    std::uint64_t presents_of_swap_chain_ = 0;
    Clock::time_point nothing_to_show_on_logged_ = Clock::now();
    int logged_failures_ = 0;
    int retries_ = 0;
};

}  // namespace

bool wants_device() {
    const auto named = platform::environment_text("QVUI_RENDERER");
    if (named == "opengl") return true;
    if (named == "sw") return false;
    if (named) log_line("[quorvane mpv] this libmpv has no renderer \"{}\"", *named);
    return !SwapChain::prefers_memory();
}

void run_render_thread(const CoreTask& task, std::promise<Result<>> started) {
    const std::stop_callback wake(task.stop, [&] { task.player.render_signal.notify(); });
    if (task.player.route == OutputRoute::split) {
        log_line("[quorvane mpv] this libmpv has no overlay target: subtitles stay in the picture");
    }
    auto resources = make_best_resources(task);
    if (!resources) return started.set_value(fail(resources.error()));
    started.set_value({});
    RenderLoop(task, *std::move(resources)).run();

    const RenderStats& counts = task.player.picture.render_stats;
    log_line(
        "[quorvane mpv] render thread ended: presented {} present errors {} render errors {} skipped {} "
        "slot timeouts {} ring rebuilds {}",
        counts.presented.load(), counts.present_errors.load(), counts.render_errors.load(),
        counts.skipped.load(), counts.slot_timeouts.load(), counts.swap_chains.load());
}

}  // namespace qv::windows
