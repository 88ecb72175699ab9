#include "src/windows/render/mpv_renderer.h"

#include <fmt/core.h>
#include <mpv/render_gl.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <utility>
#include <vector>

#include "platform/log.h"
#include "src/windows/render/render_parameter.h"

namespace qv::windows {

namespace {

// The limit of `video-timing-offset`.
constexpr std::chrono::microseconds max_frame_lead = std::chrono::seconds(1);
// A little less than the 200 ms that mpv waits until somebody takes a frame.
constexpr std::chrono::milliseconds frame_wait{190};

// How long it is until a frame's target time. Since version 0.37 mpv counts that in nanoseconds.
std::chrono::microseconds time_until(std::int64_t target, std::int64_t now_us) {
    if (target / 100 > now_us) target /= 1000;
    return std::min(std::chrono::microseconds(target - now_us), max_frame_lead);
}

}  // namespace

Result<std::unique_ptr<MpvRenderer>> MpvRenderer::create(Mpv& mpv, RenderSignal& signal,
                                                         platform::GraphicsDevice* device) {
    std::unique_ptr<MpvRenderer> renderer(new MpvRenderer(mpv, signal));
    QV_TRY(device ? renderer->open_with(*device) : renderer->open_in_memory());
    mpv.lib().mpv_render_context_set_update_callback(renderer->context_, on_update, renderer.get());
    return renderer;
}

void MpvRenderer::on_update(void* renderer) {
    auto& self = *static_cast<MpvRenderer*>(renderer);
    platform::Clock::time_point none;
    self.called_at_.compare_exchange_strong(none, platform::Clock::now());
    RenderSignal::render_update_callback(&self.signal_);
}

Result<> MpvRenderer::open_in_memory() {
    QV_TRY(software_, SoftwareRenderer::start(mpv_));
    QV_TRY(filters_, SoftwareFilters::start(mpv_));
    return open(MPV_RENDER_API_TYPE_SW, {});
}

Result<> MpvRenderer::open_with(platform::GraphicsDevice& device) {
    mpv_opengl_init_params opengl{};
    opengl.get_proc_address = [](void* from, const char* name) {
        return static_cast<platform::GraphicsDevice*>(from)->function(name);
    };
    opengl.get_proc_address_ctx = &device;

    // VA-API decodes straight into textures only when mpv has the card's DRM render node.
    if (auto node = device.open_render_node()) {
        render_node_ = *std::move(node);
    } else {
        platform::log_line(
            "[quorvane mpv] the adapter has no video support ({}): a device without it, decoding in software",
            node.error().message());
    }
    mpv_opengl_drm_params_v2 drm{};
    drm.fd = -1;
    drm.render_fd = render_node_.get();
    // Screenshots are drawn like the picture. Without this mpv saves the bare frame: HDR almost white, and
    // what a phone has filmed upright on its side.
    const int in_update = 1;
    return open(MPV_RENDER_API_TYPE_OPENGL,
                {parameter(MPV_RENDER_PARAM_OPENGL_INIT_PARAMS, &opengl),
                 parameter(MPV_RENDER_PARAM_ADVANCED_CONTROL, &in_update),
                 render_node_ ? parameter(MPV_RENDER_PARAM_DRM_DISPLAY_V2, &drm) : last_parameter});
}

Result<> MpvRenderer::open(const char* api, std::vector<mpv_render_param> parameters) {
    parameters.insert(parameters.begin(), parameter(MPV_RENDER_PARAM_API_TYPE, api));
    parameters.push_back(last_parameter);
    const int code = lib_.mpv_render_context_create(&context_, mpv_.handle(), parameters.data());
    if (code < 0) return fail(fmt::format("mpv_render_context_create ({}): {}", api, lib_.error_text(code)));
    return {};
}

MpvRenderer::~MpvRenderer() {
    if (!context_) return;
    // mpv waits up to 200 ms for a frame that it has handed out before it lets go.
    if (has_new_frame()) skip();
    shown();
    lib_.mpv_render_context_set_update_callback(context_, nullptr, nullptr);
    lib_.mpv_render_context_free(context_);
}

bool MpvRenderer::has_new_frame() {
    const auto called_at = called_at_.exchange({});
    const bool was_called = called_at != platform::Clock::time_point();
    const bool was_left = std::exchange(left_frame_, false);
    const auto is_late = [&] {
        return was_left || (was_called && platform::Clock::now() - called_at >= frame_wait);
    };
    // mpv draws screenshots only once it knows the film's shape and colours. Where it has given up waiting
    // for the first frame, it learns them here.
    if (!software_ && is_late() && (next_info().flags & MPV_RENDER_FRAME_INFO_PRESENT) == 0) skip();
    const bool waiting = (lib_.mpv_render_context_update(context_) & MPV_RENDER_UPDATE_FRAME) != 0;
    missed_frame_ = !waiting && is_late();
    left_frame_ = waiting;
    return waiting;
}

mpv_render_frame_info MpvRenderer::next_info() const {
    mpv_render_frame_info info{};
    lib_.mpv_render_context_get_info(context_, {MPV_RENDER_PARAM_NEXT_FRAME_INFO, &info});
    return info;
}

NextFrame MpvRenderer::next() const {
    const mpv_render_frame_info info = next_info();
    const auto has = [&](std::uint64_t flag) { return (info.flags & flag) != 0; };
    const bool redrawn = has(MPV_RENDER_FRAME_INFO_REDRAW);
    return {
        .repeated = has(MPV_RENDER_FRAME_INFO_REPEAT) && !redrawn,
        .follows_display = has(MPV_RENDER_FRAME_INFO_BLOCK_VSYNC),
        .due = platform::Clock::now() + time_until(info.target_time, lib_.mpv_get_time_us(mpv_.handle()))};
}

Result<Drawn> MpvRenderer::draw(const platform::Canvas& canvas, platform::PixelFormat format) {
    left_frame_ = false;
    if (software_) return software_->draw(context_, canvas);
    const int code = draw_with_device(canvas, format);
    if (code < 0) return fail("render: " + lib_.error_text(code));
    return Drawn::frame;
}

int MpvRenderer::draw_with_device(const platform::Canvas& canvas, platform::PixelFormat format) {
    mpv_opengl_fbo target{};
    target.fbo = static_cast<int>(canvas.framebuffer);
    target.w = canvas.size.width;
    target.h = canvas.size.height;
    const int flipped = canvas.upside_down ? 1 : 0;
    const int depth = format == platform::PixelFormat::rgb10a2 ? 10 : 8;
    std::array parameters{
        parameter(MPV_RENDER_PARAM_OPENGL_FBO, &target),
        parameter(MPV_RENDER_PARAM_FLIP_Y, &flipped),
        parameter(MPV_RENDER_PARAM_DEPTH, &depth),
        parameter(MPV_RENDER_PARAM_BLOCK_FOR_TARGET_TIME, &never_block),
        last_parameter,
    };
    return lib_.mpv_render_context_render(context_, parameters.data());
}

void MpvRenderer::skip() {
    left_frame_ = false;
    if (software_) software_->read_log();
    const int yes = 1;
    std::array parameters{
        parameter(MPV_RENDER_PARAM_SKIP_RENDERING, &yes),
        parameter(MPV_RENDER_PARAM_BLOCK_FOR_TARGET_TIME, &never_block),
        last_parameter,
    };
    lib_.mpv_render_context_render(context_, parameters.data());
}

void MpvRenderer::update_filters() {
    if (filters_) filters_->update_now();
}

void MpvRenderer::shown() { lib_.mpv_render_context_report_swap(context_); }

}  // namespace qv::windows
