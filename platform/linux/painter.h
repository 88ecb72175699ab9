// What brings the compositor's rectangles into the window. For platform/linux only.
#pragma once

#include <memory>
#include <vector>

#include "platform/graphics.h"
#include "platform/linux/canvas_memory.h"
#include "platform/scene.h"

namespace qv::platform {

// Belongs to the compositor's thread. An error of the kind `closed` means that it will never work again.
class Painter {
public:
    virtual ~Painter() = default;

    // Shows the rectangles in the window. False when a frame must be waited for first: the swap chain that
    // owes it was asked, and the window stays as it is.
    virtual Result<bool> show(const std::vector<Quad>& quads, Size size) = 0;
    // The same into memory; nothing while a frame must be waited for.
    virtual Result<std::optional<Picture>> picture(const std::vector<Quad>& quads, Size size) = 0;
};

// `canvas` must outlive the painter.
Result<std::unique_ptr<Painter>> make_memory_painter(std::uint32_t window, CanvasMemory& canvas);
Result<std::unique_ptr<Painter>> make_gl_painter(std::uint32_t window);

// GLSL: turns a BT.2020 colour on the PQ curve into one for an ordinary display, as
// `vec3 to_srgb(vec3 colour)`. White of 203 nits becomes the display's white, brighter light is cut.
extern const char* const hdr10_to_srgb;

}  // namespace qv::platform
