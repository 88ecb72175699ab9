#include "src/windows/effects/fullscreen_glide.h"

#include <utility>

#include "base/numbers.h"
#include "platform/environment.h"
#include "platform/log.h"
#include "platform/threads.h"
#include "src/windows/layer/shader_options.h"
#include "src/windows/layer/window_trace.h"
#include "src/windows/playback/core_options.h"
#include "src/windows/playback/properties.h"

namespace qv::windows {

namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds;

constexpr auto usual_length = 220ms;
constexpr auto frame_timeout = 100ms;
constexpr const char* shader_options = "glsl-shader-opts";

std::optional<std::string> read_shader_options(PlayerState& player) {
    const auto value = get_mpv_property(player, shader_options, "string");
    return value && value->is_text() ? std::optional<std::string>(value->text()) : std::nullopt;
}

// While it lives no frame is drawn, so none has the options of one swap chain and the size of another.
class DrawingPause {
public:
    explicit DrawingPause(PlayerState& player) : player_(player), lock_(player.drawing, frame_timeout) {}
    ~DrawingPause() {
        lock_ = {};
        player_.render_signal.notify(Redraw::yes);
    }

private:
    PlayerState& player_;
    std::unique_lock<std::timed_mutex> lock_;
};

}  // namespace

milliseconds fs_animation_length(OutputRoute route) {
    if (route != OutputRoute::ux_layer) return 0ms;
    const std::string text = platform::environment_text("QVUI_FS_ANIM").value_or("1");
    return text == "1" ? usual_length : milliseconds(parse_number<std::uint32_t>(text).value_or(0));
}

FullscreenGlide::FullscreenGlide(PlayerState& player, host::Window& window)
    : player_(player), window_(window) {
    player_.layer.on_span_over([this] {
        const auto started =
            platform::start_detached_thread("span-restore", [this] { restore_span_shader_opts(); });
        if (!started) platform::log_line("[quorvane mpv] the span stays: {}", started.error().message());
    });
}

std::optional<platform::Size> FullscreenGlide::monitor_size() const {
    const auto display = window_.system().displays().nearest(window_.window().state().frame);
    return display && !display->bounds.empty() ? std::optional(display->bounds.size()) : std::nullopt;
}

bool FullscreenGlide::record_fs_enter(milliseconds duration) {
    if (const auto monitor = monitor_size()) lay_out_fs_span(*monitor);
    return player_.layer.change(
        [&](Placement& placement, auto now) { return placement.record_fs_enter(duration, now); });
}

bool FullscreenGlide::start_fs_exit(milliseconds duration) {
    if (const auto bounds = player_.layer.placement().windowed_bounds()) lay_out_fs_span(bounds->size());
    return player_.layer.change(
        [&](Placement& placement, auto now) { return placement.start_fs_exit(duration, now); });
}

void FullscreenGlide::set_laid_out(double unit) {
    const auto monitor = monitor_size();
    const double aspect = monitor ? monitor->width * 1.0 / monitor->height : usual_monitor_aspect;
    player_.layer.change([&](Placement& placement, auto) { placement.lay_out(unit, aspect); });
    if (follows_sound()) return;
    // Without a core there is nothing to keep in step.
    static_cast<void>(set_mpv_property(player_, "video-sync", unit > 0 ? "audio" : "display-resample"));
}

void FullscreenGlide::lay_out_fs_span(platform::Size other) {
    const std::scoped_lock turn(span_mutex_);
    const Placement now = player_.layer.placement();
    const auto span = now.box() ? fullscreen_span(now.shape().unit, now.box()->size(), other) : std::nullopt;
    if (!span) return;
    const auto base = options_ ? options_->base : read_shader_options(player_);
    if (!base) return;
    const std::string scaled = scale_sun_values(*base, span->shader_scale);
    const DrawingPause pause(player_);
    if (const auto set = set_mpv_property(player_, shader_options, scaled); !set)
        return platform::log_line("[quorvane mpv] no laid-out span: {}", set.error().message());
    options_ = ShaderOptions{*base, scaled};
    player_.layer.change([&](Placement& placement, auto time) { placement.set_span(span, time); });
    platform::log_line(
        "[quorvane mpv] laid-out span: {} <-> {}, chain {} for a measure of {:.1f} px, lengths x {:.4f}",
        text_of(now.box()->size()), text_of(other), text_of(span->size), span->picture_height,
        span->shader_scale);
}

void FullscreenGlide::restore_span_shader_opts() {
    const std::scoped_lock turn(span_mutex_);
    if (!player_.layer.placement().span_is_over(platform::Clock::now())) return;  // a new one has come
    const ShaderOptions options = *std::exchange(options_, std::nullopt);
    const DrawingPause pause(player_);
    // What the interface has set meanwhile stays. A core that has gone needs nothing back.
    if (read_shader_options(player_) == options.applied)
        static_cast<void>(set_mpv_property(player_, shader_options, options.base));
    player_.layer.change([](Placement& placement, auto now) { placement.set_span(std::nullopt, now); });
}

}  // namespace qv::windows
