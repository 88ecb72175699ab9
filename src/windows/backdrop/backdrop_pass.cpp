#include "src/windows/backdrop/backdrop_pass.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/log.h"
#include "src/home/switches.h"
#include "src/windows/layer/window_trace.h"

namespace qv::windows {

namespace {

using namespace std::chrono_literals;
using platform::Clock;
using platform::log_line;
using platform::now_ms;
using platform::PixelFormat;
using platform::Rect;

constexpr double strip_step = 32;
constexpr double max_strip_share = 0.85;
constexpr auto slow_frame_gap = 100ms;  // a paused or slow film is copied at every frame
constexpr auto ring_kept_for = 2s;
constexpr float usual_sdr_white = 203;  // nits, ITU-R BT.2408
constexpr int max_logged_lines = 20;
constexpr int max_logged_rings = 6;
// What the log calls the swap chain's formats.
constexpr int rgb10a2_number = 24;
constexpr int bgra8_number = 87;

template <class... Values>
void log_detail(fmt::format_string<const Values&...> format, const Values&... values) {
    if (home::glass_log_on())
        log_line("[quorvane backdrop] t={:.1f} {}", now_ms(), fmt::format(format, values...));
}

// The surface takes a copy at once or not at all, so the only wait is that for the compositor.
void log_glass_sync(std::uint64_t sequence, const host::PictureSurface::State& surface, bool taken,
                    double waited_ms) {
    log_line(
        "[quorvane glass-sync] t={:.1f} present seq {} picture {} taken {} exact {} (page at {}) "
        "skipped false shown {} dwm {:.2f} ms take-wait 0.00 ms",
        now_ms(), sequence, surface.presented, taken, taken && surface.last_shown >= surface.presented,
        surface.last_shown, surface.shown, waited_ms);
}

}  // namespace

Rect backdrop_strip(const PictureView& view, std::uint32_t height) {
    const Rect& source = view.source;
    const double needed = source.height * view.scale * height / std::max(view.box.height, 1);
    const double rows = std::ceil(needed / strip_step) * strip_step;
    if (!(rows > 0) || rows >= max_strip_share * source.height) return source;
    return {source.x, source.bottom() - static_cast<int>(rows), source.width, static_cast<int>(rows)};
}

std::unique_ptr<BackdropPass> BackdropPass::create(PlayerState& player, platform::GraphicsDevice* device) {
    host::Window* const window = player.window;
    if (player.route != OutputRoute::ux_layer || !glass_mode_is_slang()) return nullptr;
    if (!window || !window->picture_surface()) {
        log_line("[quorvane backdrop] off: no picture surface");
        return nullptr;
    }
    return std::unique_ptr<BackdropPass>(new BackdropPass(player, *window, device));
}

BackdropPass::BackdropPass(PlayerState& player, host::Window& window, platform::GraphicsDevice* device)
    : player_(player),
      composition_(*window.composition()),
      surface_(*window.picture_surface()),
      shrinker_(device) {}

BackdropPass::~BackdropPass() {
    surface_.clear();
    if (stats_.copies > 0) log_line("[quorvane backdrop] {}", backdrop_stats_text());
}

std::optional<BackdropPass::PictureParams> BackdropPass::params_of(platform::Size size,
                                                                   PixelFormat format) const {
    const auto view = player_.layer.view_of(size);
    if (!view || size.width < 2 || size.height < 2) return std::nullopt;
    const std::uint32_t strip =
        settings_.strip == 0 ? 0 : std::max(settings_.strip, player_.glass_strip_css.load());
    return PictureParams{*view, size, format, strip};
}

bool BackdropPass::tend_backdrop_reader(const platform::SwapChain* swap_chain) {
    if (!copying_ && Clock::now() - last_copy_ >= ring_kept_for && shrinker_.release())
        log_detail("ring dropped (unread)");
    if (!surface_.state().read) return false;
    const auto params = swap_chain ? params_of(swap_chain->size(), swap_chain->format()) : std::nullopt;
    if (kept_ && kept_ != params && (!copying_ || !params)) {
        log_detail("read: kept frame placed at {}, layer at {}: cleared, redraw", text_of(kept_->view.box),
                   params ? text_of(params->view.box) : "none");
        surface_.clear();
        kept_.reset();
    }
    return params && !failed_ && (skipped_ || kept_ != params);
}

void BackdropPass::note_reading(bool read) {
    if (std::exchange(copying_, read) != read)
        log_detail("{}", read ? "read: copying" : "unread: copying stopped, last frame kept");
}

// Nothing when no copy is needed; else the words for the log.
std::optional<std::string> BackdropPass::reason_for_unread_copy(const PictureParams& params, Time now,
                                                                std::optional<Time> last_frame) const {
    const bool moved = kept_ != params;
    const bool due = settings_.keep > 0ms && now - last_copy_ >= settings_.keep;
    if (!moved && !due && last_frame && now - *last_frame < slow_frame_gap) return std::nullopt;
    return fmt::format("{} chain {}, moved {}, gap {:.0f} ms, due {}", text_of(params.view.box),
                       text_of(params.size), moved,
                       platform::to_ms(now) - platform::to_ms(last_frame.value_or(now)), due);
}

void BackdropPass::backdrop_read_copy(const platform::Canvas& canvas, PixelFormat format) {
    const Time now = Clock::now();
    const auto last_frame = std::exchange(last_frame_, now);
    const auto params = params_of(canvas.size, format);
    note_reading(surface_.state().read);
    skipped_ = true;
    if (!params) return;
    auto reason = copying_ ? std::nullopt : reason_for_unread_copy(*params, now, last_frame);
    if (!copying_ && !reason) return;
    auto copy = render_backdrop(canvas, *params);
    failed_ = !copy;
    if (!copy) return log_failure(copy.error());
    pending_ = *std::move(copy);
    pending_->unread_reason = std::move(reason);
    stats_.copy_ms += now_ms() - platform::to_ms(now);
}

Result<BackdropPass::Copy> BackdropPass::render_backdrop(const platform::Canvas& canvas,
                                                         const PictureParams& params) {
    const Rect strip = backdrop_strip(params.view, params.strip);
    std::optional<float> hdr_white;
    if (params.format == PixelFormat::rgb10a2)
        hdr_white =
            player_.display.get().value_or(host::DisplayInfo{}).sdr_white_nits.value_or(usual_sdr_white);
    QV_TRY(auto picture, shrinker_.shrink(canvas, strip, hdr_white));
    if (std::exchange(ring_size_, strip.size()) != strip.size() &&
        (logged_lines_++ < max_logged_rings || home::glass_log_on())) {
        log_line("[quorvane backdrop] ring {} BGRA8 x2 (chain {} DXGI_FORMAT({}), scale {})",
                 text_of(strip.size()), text_of(params.size), hdr_white ? rgb10a2_number : bgra8_number,
                 params.view.scale);
    }
    stats_.ring_bytes = 2 * picture.pixels.size();
    return Copy{params, std::move(picture), params.view.transform.apply(strip), canvas.upside_down};
}

bool BackdropPass::holds_compositor_for(const Copy& copy) {
    // The compositor cannot finish a frame while the window itself is the canvas.
    if (!copying_ || !settings_.sync || copy.drawn_into_window) return false;
    if (surface_.state().read) return true;
    ++stats_.unheld;  // the glass has gone since the copy was made
    if (home::glass_log_on()) {
        log_line("[quorvane glass-sync] t={:.1f} present seq {} unheld (picture unread)", now_ms(),
                 stats_.copies + 1);
    }
    return false;
}

std::unique_lock<std::mutex> BackdropPass::glass_sync_present() {
    const auto copy = std::exchange(pending_, std::nullopt);
    std::unique_lock<std::mutex> held;
    if (!copy) return held;
    if (!holds_compositor_for(*copy)) {
        hand_over(*copy);
        return held;
    }
    const double began = now_ms();
    held = composition_.hold();
    const double waited = now_ms() - began;
    ++stats_.sync_waits;
    stats_.sync_ms += waited;
    hand_over(*copy);
    if (home::glass_log_on()) log_glass_sync(stats_.copies, surface_.state(), !failed_, waited);
    return held;
}

void BackdropPass::hand_over(const Copy& copy) {
    const double began = now_ms();
    const auto id = with_context(surface_.present(copy.picture, copy.place), "present");
    failed_ = !id;
    if (!id) {
        ++stats_.present_errors;
        return log_failure(id.error());
    }
    skipped_ = false;
    last_copy_ = Clock::now();
    ++stats_.copies;
    if (copy.unread_reason) {
        ++stats_.unread;
        log_detail("unread render handed over ({})", *copy.unread_reason);
    }
    stats_.copy_ms += now_ms() - began;
    const auto before = std::exchange(kept_, copy.params);
    if (before && before->size == copy.params.size) return;
    const std::uint64_t first = player_.layer.change([&](Placement& placement, Time) {
        placement.jump_cover.note_backdrop_copy(*id, copy.params.size);
        return placement.jump_cover.first_copy_of_shape();
    });
    log_detail("picture {}: a chain of {}, its shape's first picture {}", *id, text_of(copy.params.size),
               first);
}

void BackdropPass::log_failure(const Error& error) {
    if (logged_lines_++ < max_logged_lines) log_line("[quorvane backdrop] {}", error.message());
}

// The surface takes each copy at once, so nothing is ever skipped, late or waited for. The line keeps its
// fixed form: these counts stand in it as 0.
std::string BackdropPass::backdrop_stats_text() const {
    const auto surface = surface_.state();
    return fmt::format(
        "ring {:.1f} MB, copies {} ({} unread), present errors {}, skipped (texture still being copied) 0, "
        "CPU "
        "recording copies {:.1f} ms; sync waits {} ({:.1f} ms); page late for the copy 0 (0.0 ms waited, 0 "
        "ran out, 0 "
        "ended by the picture going unread, 0 by a page frame without it; 0 ended on shown before the exact "
        "take, 0 "
        "of them a frame behind); ring waits 0; unheld (unread) {}; picture presented {} shown {}",
        static_cast<double>(stats_.ring_bytes) / (1 << 20), stats_.copies, stats_.unread,
        stats_.present_errors, stats_.copy_ms, stats_.sync_waits, stats_.sync_ms, stats_.unheld,
        surface.presented, surface.shown);
}

}  // namespace qv::windows
