#include "src/windows/render/mpv_renderer.h"

#include <fmt/core.h>
#include <mpv/render_gl.h>

#include <array>

namespace qv::windows {

namespace {

mpv_render_param parameter(mpv_render_param_type type, const void* data) {
    return {type, const_cast<void*>(data)};
}
constexpr mpv_render_param last_parameter{MPV_RENDER_PARAM_INVALID, nullptr};

}  // namespace

Result<std::unique_ptr<MpvRenderer>> MpvRenderer::create(Mpv& mpv, RenderSignal& signal,
                                                         platform::GraphicsDevice* device) {
    mpv_opengl_init_params opengl{};
    opengl.get_proc_address = [](void* from, const char* name) {
        return static_cast<platform::GraphicsDevice*>(from)->function(name);
    };
    opengl.get_proc_address_ctx = device;
    const char* const kind = device ? MPV_RENDER_API_TYPE_OPENGL : MPV_RENDER_API_TYPE_SW;
    std::array parameters{
        parameter(MPV_RENDER_PARAM_API_TYPE, kind),
        device ? parameter(MPV_RENDER_PARAM_OPENGL_INIT_PARAMS, &opengl) : last_parameter,
        last_parameter,
    };
    mpv_render_context* context = nullptr;
    const int code = mpv.lib().mpv_render_context_create(&context, mpv.handle(), parameters.data());
    if (code < 0) {
        return fail(fmt::format("mpv_render_context_create ({}): {}", kind, mpv.lib().error_text(code)));
    }
    mpv.lib().mpv_render_context_set_update_callback(context, &RenderSignal::render_update_callback, &signal);
    return std::unique_ptr<MpvRenderer>(new MpvRenderer(mpv.lib(), context, !device));
}

MpvRenderer::~MpvRenderer() {
    // mpv waits up to 200 ms for a frame that it has handed out before it lets go.
    if (has_new_frame()) skip();
    shown();
    lib_.mpv_render_context_set_update_callback(context_, nullptr, nullptr);
    lib_.mpv_render_context_free(context_);
}

bool MpvRenderer::has_new_frame() {
    return (lib_.mpv_render_context_update(context_) & MPV_RENDER_UPDATE_FRAME) != 0;
}

NextFrame MpvRenderer::next() const {
    mpv_render_frame_info info{};
    lib_.mpv_render_context_get_info(context_, {MPV_RENDER_PARAM_NEXT_FRAME_INFO, &info});
    const auto has = [&](std::uint64_t flag) { return (info.flags & flag) != 0; };
    const bool redrawn = has(MPV_RENDER_FRAME_INFO_REDRAW);
    return {.repeated = has(MPV_RENDER_FRAME_INFO_REPEAT) && !redrawn,
            .follows_display = has(MPV_RENDER_FRAME_INFO_BLOCK_VSYNC)};
}

Result<> MpvRenderer::draw(const platform::Canvas& canvas, platform::PixelFormat format, Until until) {
    const int wait = until == Until::due ? 1 : 0;
    int code = 0;
    if (in_memory_) {
        const std::array size{canvas.size.width, canvas.size.height};
        std::array parameters{
            parameter(MPV_RENDER_PARAM_SW_SIZE, size.data()),
            parameter(MPV_RENDER_PARAM_SW_FORMAT, "bgr0"),
            parameter(MPV_RENDER_PARAM_SW_STRIDE, &canvas.stride),
            parameter(MPV_RENDER_PARAM_SW_POINTER, canvas.pixels.data()),
            parameter(MPV_RENDER_PARAM_BLOCK_FOR_TARGET_TIME, &wait),
            last_parameter,
        };
        code = lib_.mpv_render_context_render(context_, parameters.data());
    } else {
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
            parameter(MPV_RENDER_PARAM_BLOCK_FOR_TARGET_TIME, &wait),
            last_parameter,
        };
        code = lib_.mpv_render_context_render(context_, parameters.data());
    }
    if (code < 0) return fail("render: " + lib_.error_text(code));
    return {};
}

void MpvRenderer::skip() {
    const int yes = 1;
    const int never = 0;
    std::array parameters{
        parameter(MPV_RENDER_PARAM_SKIP_RENDERING, &yes),
        parameter(MPV_RENDER_PARAM_BLOCK_FOR_TARGET_TIME, &never),
        last_parameter,
    };
    lib_.mpv_render_context_render(context_, parameters.data());
}

void MpvRenderer::shown() { lib_.mpv_render_context_report_swap(context_); }

}  // namespace qv::windows
