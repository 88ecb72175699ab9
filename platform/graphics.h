// Drawing: textures, small shaders and the swap chains that carry frames to the screen.
//
// All devices of the process belong to one group: a texture made with one of them can be used with
// every other. A device works for one thread at a time:
//
//     QV_TRY(auto device, platform::GraphicsDevice::create());
//     QV_TRY(auto use, device->use());                  // this thread has it until `use` goes
//     QV_TRY(auto texture, device->create_texture({640, 360}, platform::PixelFormat::rgba16f));
//     device->clear(*texture, {0, 0, 0, 1});
//
// Pictures lie in textures with their top row first: pixel (0, 0) is the upper left corner, also for shaders.
// Without a graphics card the same calls work, drawn by the processor; `software()` reports it.
//
// When the graphics card or its driver fails, every operation fails with ErrorKind::closed and changes
// nothing more. Whoever owns the device makes a new one, and its textures and swap chains anew.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/result.h"
#include "platform/clock.h"
#include "platform/descriptor.h"
#include "platform/geometry.h"

namespace qv::platform {

enum class PixelFormat {
    bgra8,    // 8 bits a channel, blue in the first byte
    rgba8,    // 8 bits a channel, red in the first byte
    rgb10a2,  // 32-bit words, red in the lowest 10 bits, alpha in the highest 2
    rgba16f,  // half floats
};

constexpr std::size_t bytes_per_pixel(PixelFormat format) { return format == PixelFormat::rgba16f ? 8 : 4; }

struct Colour {
    float red = 0;
    float green = 0;
    float blue = 0;
    float alpha = 1;
    bool operator==(const Colour&) const = default;
};

// A picture in the program's own memory. Rows follow each other without gaps, top row first.
struct Picture {
    Size size;
    PixelFormat format = PixelFormat::bgra8;
    std::vector<std::byte> pixels;
};

// A picture that the graphics card holds. Any thread may let go of it.
class Texture {
public:
    virtual ~Texture() = default;
    virtual Size size() const = 0;
    virtual PixelFormat format() const = 0;
};

// A compiled fragment shader.
class Shader {
public:
    virtual ~Shader() = default;
};

class SwapChain;
struct Canvas;

class GraphicsDevice {
public:
    // The first device of the process opens the driver, which takes up to 200 ms.
    static Result<std::unique_ptr<GraphicsDevice>> create();
    // No thread may have it in use.
    virtual ~GraphicsDevice() = default;

    // Holds a device for one thread.
    class Use {
    public:
        explicit Use(GraphicsDevice* device) : device_(device) {}
        Use(Use&& other) noexcept : device_(std::exchange(other.device_, nullptr)) {}
        Use& operator=(Use&&) = delete;
        ~Use() {
            if (device_) device_->end_use();
        }

    private:
        GraphicsDevice* device_;
    };

    // Waits while another thread has the device. A thread has one device at a time.
    virtual Result<Use> use() = 0;

    // The name that the driver gives the card.
    virtual std::string name() const = 0;
    // The driver's own words for its version.
    virtual std::string driver() const = 0;
    // Whether the processor does the drawing.
    virtual bool software() const = 0;
    // Opens the card's DRM render node, through which video decoders (VA-API) share its memory.
    virtual Result<Descriptor> open_render_node() const = 0;

    // Everything below only while this thread has the device.

    virtual Result<std::shared_ptr<Texture>> create_texture(Size size, PixelFormat format) = 0;
    // Fills `area` of the texture (all of it without one) with rows of the texture's own format. `stride` is
    // the distance of two rows in bytes.
    virtual Result<> upload(Texture& texture, std::span<const std::byte> pixels, std::size_t stride,
                            std::optional<Rect> area = {}) = 0;
    // Copies a region pixel for pixel, converting between formats.
    virtual Result<> copy(const Texture& from, Rect area, Texture& to, Point at) = 0;
    // The same from the canvas of one of this device's swap chains, before it is presented.
    virtual Result<> copy(const Canvas& from, Rect area, Texture& to, Point at) = 0;
    virtual Result<> clear(Texture& texture, Colour colour) = 0;
    // Waits until everything drawn so far is done, then reads the texture.
    virtual Result<Picture> read(const Texture& texture, PixelFormat format) = 0;

    // Compiles GLSL 3.30 for one pixel. Declare `uniform sampler2D input0` (input1, …) for the textures read,
    // further `uniform`s of type float, vec2, vec3 or vec4, and one `out vec4`; gl_FragCoord.xy is the
    // pixel's place in the target. An error carries the compiler's words.
    virtual Result<std::shared_ptr<Shader>> compile(std::string_view fragment) = 0;
    using Uniforms = std::vector<std::pair<std::string, std::vector<float>>>;
    // Runs the shader for every pixel of the target. Its output replaces what was there.
    virtual Result<> draw(const Shader& shader, Texture& target, const std::vector<const Texture*>& inputs,
                          const Uniforms& uniforms = {}) = 0;

    // Sends what was asked to the card.
    virtual void flush() = 0;

    // For libraries that draw with OpenGL themselves: the number of a framebuffer that draws into the
    // texture, valid on this device while the texture lives, and the driver's functions by name.
    virtual unsigned framebuffer(const Texture& texture) = 0;
    virtual void* function(const char* name) const = 0;

protected:
    virtual void end_use() = 0;
};

// What a swap chain hands out to be filled. Its old content means nothing.
struct Canvas {
    Size size;
    // Of a drawn swap chain: the OpenGL framebuffer of the swap chain's device, and whether the picture's top
    // row belongs at its far end.
    unsigned framebuffer = 0;
    bool upside_down = false;
    // Of a memory swap chain: rows of bgra8 (alpha is ignored), `stride` bytes apart.
    std::span<std::byte> pixels;
    std::size_t stride = 0;
};

// How a swap chain's colours are meant.
enum class ColourSpace {
    srgb,
    hdr10,  // ITU-R BT.2020 with the PQ curve (SMPTE ST 2084); needs rgb10a2 or rgba16f
};

// A swap chain: two buffers in turn, one filled while the other is shown:
//
//     QV_TRY(auto swap_chain, platform::SwapChain::in_memory({1920, 1080}));
//     visual->set_content(swap_chain);             // platform/composition.h
//     composition->commit();
//     for (;;) {
//         QV_TRY(auto canvas, swap_chain->begin());
//         fill(canvas);
//         QV_TRY(swap_chain->present());           // the screen follows, without another commit
//     }
//
// A swap chain is opaque. It is filled by one thread, for a drawn swap chain the one that has its device.
// Which kind is quick depends on the machine: with a graphics card a drawn swap chain, without one
// (`prefers_memory`) a swap chain in memory. When its frame alone fills the window, a memory swap chain's
// buffer goes into the window as it is, and a drawn swap chain's canvas is the window itself.
class SwapChain {
public:
    // Whether frames get to the screen fastest through memory. Costs nothing to ask.
    static bool prefers_memory();

    static Result<std::shared_ptr<SwapChain>> in_memory(Size size);
    // The device must outlive the swap chain. Call with the device in use.
    static Result<std::shared_ptr<SwapChain>> drawn(GraphicsDevice& device, Size size,
                                                    PixelFormat format = PixelFormat::bgra8,
                                                    ColourSpace colours = ColourSpace::srgb);
    virtual ~SwapChain() = default;

    virtual Size size() const = 0;
    virtual PixelFormat format() const = 0;

    // Hands out the buffer that is not on the screen. Waits while it is still being read, a few milliseconds
    // at most. A canvas counts for nothing when the next one is asked for without `present` between.
    virtual Result<Canvas> begin() = 0;
    // Shows what was filled, without waiting for the display. A later frame may overtake it.
    virtual Result<> present() = 0;

    // Called on any thread when the frame on the screen can no longer be had and must be filled and
    // presented once more, also while the film is paused. It must only pass the wish on.
    virtual void on_redraw(std::function<void()> wanted) = 0;
};

}  // namespace qv::platform
