#include <algorithm>
#include <map>
#include <string>

#include "platform/linux/painter.h"
#include "platform/linux/swap_chain.h"
#include "platform/linux/x11.h"
#include "platform/log.h"

namespace qv::platform {

namespace {

using std::chrono::milliseconds;

// How long the window waits for the owner of a swap chain to fill it anew before it shows the rest without
// it.
constexpr auto redraw_timeout = milliseconds(250);

constexpr std::size_t max_round = 4;

// Paints one rectangle. Places are pixels of the window, counted from its upper left corner.
const std::string& quad_shader() {
    static const std::string text = std::string(hdr10_to_srgb) + R"(
uniform sampler2D input0;
uniform float kind;         // 0 a colour, 1 a picture, 2 a picture in HDR10
uniform vec4 colour;        // its alpha is the opacity of the whole
uniform vec4 place;         // left, top, width, height of the whole content
uniform float turned;       // the target's height when its first row is the lowest, else 0
uniform float rounds;       // how many of the boxes below count
uniform vec4 box[4];        // left, top, right, bottom
uniform vec4 radii[4];
out vec4 result;

void main() {
    vec2 at = turned > 0.0 ? vec2(gl_FragCoord.x, turned - gl_FragCoord.y) : gl_FragCoord.xy;
    vec3 light = kind > 0.0 ? textureLod(input0, (at - place.xy) / place.zw, 0.0).rgb : colour.rgb;
    if (kind > 1.0) light = to_srgb(light);
    float share = colour.a;
    for (int i = 0; i < int(rounds); ++i) {
        bvec2 far = greaterThan(at, (box[i].xy + box[i].zw) / 2.0);
        float radius = far.y ? (far.x ? radii[i].z : radii[i].w) : (far.x ? radii[i].y : radii[i].x);
        vec2 beyond = vec2(far.x ? at.x - box[i].z : box[i].x - at.x, far.y ? at.y - box[i].w : box[i].y - at.y) + radius;
        if (beyond.x > 0.0 && beyond.y > 0.0) share *= clamp(radius - length(beyond) + 0.5, 0.0, 1.0);
    }
    result = vec4(light, share);
}
)";
    return text;
}

class GlPainter final : public Painter {
public:
    static Result<std::unique_ptr<Painter>> create(xcb_window_t window) {
        const x11::Connection connection(xcb_connect(nullptr, nullptr));
        const x11::Reply<xcb_get_window_attributes_reply_t> attributes(xcb_get_window_attributes_reply(
            connection.get(), xcb_get_window_attributes(connection.get(), window), nullptr));
        if (!attributes) return fail("the display is gone", ErrorKind::closed);

        QV_TRY(auto device, gl::GlDevice::create());
        QV_TRY(auto use, device->use());
        QV_TRY(auto shader, device->compile(quad_shader()));
        const auto& group = device->group();
        const EGLConfig config = group->window_config(static_cast<EGLint>(attributes->visual));
        if (config == nullptr)
            return fail("the graphics driver cannot draw into windows", ErrorKind::unsupported);
        unsigned long native = window;  // as wide as the display's library has it
        const EGLSurface surface = eglCreatePlatformWindowSurface(group->display(), config, &native, nullptr);
        if (surface == EGL_NO_SURFACE) return fail(gl::egl_error("drawing into the window"));
        auto lent = std::make_shared<WindowSurface>(group, surface);
        return std::unique_ptr<Painter>(new GlPainter(std::move(device), std::move(shader), std::move(lent)));
    }

    ~GlPainter() override {
        take_back();
        if (surface_->free.try_acquire_for(redraw_timeout) && !surface_->group->lost())
            eglDestroySurface(surface_->group->display(), surface_->surface);
    }

    Result<bool> show(const std::vector<Quad>& quads, Size size) override {
        take_back();
        // A swap chain that draws into the window itself gives it back with its next frame, which it then
        // owes.
        if (!surface_->free.try_acquire_for(redraw_timeout)) return false;
        const bool ready = has_frames(quads);
        const auto shown = ready ? draw_into_window(quads, size) : Result<>();
        surface_->free.release();
        QV_TRY(shown);
        if (!ready) return false;
        if (const auto alone = swap_chain_to_lend_to(quads, size)) {
            lent_to_ = alone;
            alone->lend(surface_);
        }
        return true;
    }

    Result<std::optional<Picture>> picture(const std::vector<Quad>& quads, Size size) override {
        take_back();
        if (!has_frames(quads)) return std::nullopt;
        QV_TRY(auto use, device_->use());
        QV_TRY(const auto target, device_->create_texture(size, PixelFormat::bgra8));
        device_->bind(GL_DRAW_FRAMEBUFFER, *target);
        draw(quads, size, 0);
        return device_->read(*target, PixelFormat::bgra8);
    }

private:
    GlPainter(std::unique_ptr<gl::GlDevice> device, std::shared_ptr<Shader> shader,
              std::shared_ptr<WindowSurface> surface)
        : device_(std::move(device)), shader_(std::move(shader)), surface_(std::move(surface)) {}

    void take_back() {
        if (const auto swap_chain = lent_to_.lock()) swap_chain->lend(nullptr);
        lent_to_.reset();
    }

    // False while a swap chain owes a frame that went into the window alone.
    bool has_frames(const std::vector<Quad>& quads) {
        bool ready = true;
        for (const Quad& quad : quads) {
            const auto* content = std::get_if<std::shared_ptr<SwapChain>>(&quad.content);
            if (!content) continue;
            const auto swap_chain = std::static_pointer_cast<LinuxSwapChain>(*content);
            if (!swap_chain->owes_frame()) continue;
            if (!owed_since_) owed_since_ = Clock::now();
            if (Clock::now() - *owed_since_ >= redraw_timeout) continue;
            swap_chain->ask_for_redraw();
            ready = false;
        }
        if (ready) owed_since_.reset();
        return ready;
    }

    // The swap chain that could draw into the window itself.
    std::shared_ptr<LinuxSwapChain> swap_chain_to_lend_to(const std::vector<Quad>& quads, Size size) const {
        auto swap_chain = std::static_pointer_cast<LinuxSwapChain>(swap_chain_that_fills(quads, size));
        const bool fits = swap_chain && swap_chain->group() == surface_->group &&
                          swap_chain->colours() == ColourSpace::srgb;
        return fits ? swap_chain : nullptr;
    }

    Result<> draw_into_window(const std::vector<Quad>& quads, Size size) {
        QV_TRY(auto use, device_->use());
        QV_TRY(device_->set_surface(surface_->surface));
        draw(quads, size, static_cast<float>(size.height));
        const bool shown = eglSwapBuffers(surface_->group->display(), surface_->surface) == EGL_TRUE;
        const Error error = gl::egl_error("showing the window");
        QV_TRY(device_->set_surface(EGL_NO_SURFACE));
        QV_TRY(device_->check());
        if (!shown) return fail(error);
        return {};
    }

    // Into the framebuffer that is bound. `turned` is its height when its first row is the lowest.
    void draw(const std::vector<Quad>& quads, Size size, float turned) {
        const gl::Functions& gl = device_->functions();
        gl.Viewport(0, 0, size.width, size.height);
        gl.ClearColor(0, 0, 0, 1);
        gl.Clear(GL_COLOR_BUFFER_BIT);
        gl.ClearColor(0, 0, 0, 0);
        // The window stays opaque whatever lies in it.
        gl.Enable(GL_BLEND);
        gl.BlendFuncSeparate(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
        gl.Enable(GL_SCISSOR_TEST);
        std::vector<LinuxSwapChain::Reading> readings;
        for (const Quad& quad : quads) {
            Colour colour;
            float kind = 0;
            std::vector<const Texture*> inputs;
            if (const auto* content = std::get_if<std::shared_ptr<SwapChain>>(&quad.content)) {
                const auto swap_chain = std::static_pointer_cast<LinuxSwapChain>(*content);
                auto reading = LinuxSwapChain::read(swap_chain);
                if (!reading) continue;
                const Texture* texture = texture_of(swap_chain, *reading);
                readings.push_back(std::move(*reading));
                if (!texture) continue;
                inputs.push_back(texture);
                kind = swap_chain->colours() == ColourSpace::hdr10 ? 2 : 1;
            } else {
                colour = std::get<Colour>(quad.content);
            }
            std::vector<float> boxes;
            std::vector<float> radii;
            const std::size_t rounds = std::min(quad.round.size(), max_round);
            for (const RoundedBox& round : std::span(quad.round).last(rounds)) {
                boxes.insert(boxes.end(), {round.box.left, round.box.top, round.box.right, round.box.bottom});
                radii.insert(radii.end(), round.radii.begin(), round.radii.end());
            }
            GraphicsDevice::Uniforms uniforms{
                {"kind", {kind}},
                {"colour", {colour.red, colour.green, colour.blue, colour.alpha * quad.opacity}},
                {"place",
                 {quad.place.left, quad.place.top, quad.place.right - quad.place.left,
                  quad.place.bottom - quad.place.top}},
                {"turned", {turned}},
                {"rounds", {static_cast<float>(rounds)}}};
            if (rounds > 0) {
                uniforms.emplace_back("box", std::move(boxes));
                uniforms.emplace_back("radii", std::move(radii));
            }
            gl.Scissor(quad.seen.x, turned > 0 ? size.height - quad.seen.bottom() : quad.seen.y,
                       quad.seen.width, quad.seen.height);
            device_->prepare(static_cast<const gl::GlShader&>(*shader_), inputs, uniforms);
            gl.DrawArrays(GL_TRIANGLES, 0, 3);
        }
        gl.Disable(GL_SCISSOR_TEST);
        gl.Disable(GL_BLEND);
        device_->clean_up(1);
        const auto done = std::make_shared<gl::Sync>(device_->group());
        for (LinuxSwapChain::Reading& reading : readings) reading.set_read(done);
    }

    // Null when the frame belongs to a card that was lost.
    const Texture* texture_of(const std::shared_ptr<LinuxSwapChain>& swap_chain,
                              const LinuxSwapChain::Reading& reading) {
        if (reading.texture()) {
            if (swap_chain->group() != device_->group()) return nullptr;
            if (reading.drawn()) reading.drawn()->wait_on_card();
            return reading.texture().get();
        }
        std::erase_if(sent_, [](const auto& entry) { return entry.second.swap_chain.expired(); });
        Sent& sent = sent_[swap_chain.get()];
        if (!sent.texture) {
            auto texture = device_->create_texture(swap_chain->size(), PixelFormat::bgra8);
            if (!texture) {
                log_warn("window", "a picture cannot be shown: {}", texture.error().message());
                sent_.erase(swap_chain.get());
                return nullptr;
            }
            sent = {swap_chain, 0, *std::move(texture)};
        }
        if (sent.number != reading.number()) {
            const SharedPixels& pixels = *reading.memory();
            if (!device_->upload(*sent.texture, {pixels.data(), pixels.bytes()}, pixels.stride(), {}))
                return nullptr;
            sent.number = reading.number();
        }
        return sent.texture.get();
    }

    // The copy of a memory swap chain's frame on the card.
    struct Sent {
        std::weak_ptr<LinuxSwapChain> swap_chain;
        std::uint64_t number = 0;
        std::shared_ptr<Texture> texture;
    };

    const std::unique_ptr<gl::GlDevice> device_;
    const std::shared_ptr<Shader> shader_;
    const std::shared_ptr<WindowSurface> surface_;
    std::weak_ptr<LinuxSwapChain> lent_to_;
    std::optional<Clock::time_point> owed_since_;
    std::map<const LinuxSwapChain*, Sent> sent_;
};

}  // namespace

Result<std::unique_ptr<Painter>> make_gl_painter(std::uint32_t window) { return GlPainter::create(window); }

}  // namespace qv::platform
