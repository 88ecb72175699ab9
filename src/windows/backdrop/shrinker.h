// Makes the small sRGB copy of a canvas that the glass is made of (host/picture_surface.h). Each of its
// pixels is the mean of a block of the canvas.
#pragma once

#include <memory>
#include <optional>

#include "base/result.h"
#include "platform/graphics.h"

namespace qv::windows {

// Of `area` shrunk; a block at its right or lower edge may be smaller than the others.
platform::Size shrunk_size(platform::Size area);

// Belongs to the thread that has the device in use.
class Shrinker {
public:
    // Without a device the canvases lie in memory.
    explicit Shrinker(platform::GraphicsDevice* device) : device_(device) {}

    // `area` lies inside the canvas. `hdr_white_nits` says that the canvas is HDR10, and what becomes white.
    Result<platform::Picture> shrink(const platform::Canvas& canvas, platform::Rect area,
                                     std::optional<float> hdr_white_nits);
    // Frees the textures until the next copy. Whether there were any.
    bool release();

private:
    Result<platform::Picture> shrink_on_device(const platform::Canvas& canvas, platform::Rect area,
                                               std::optional<float> hdr_white_nits);

    platform::GraphicsDevice* const device_;
    std::shared_ptr<platform::Shader> shader_;
    std::shared_ptr<platform::Texture> strip_;
    std::shared_ptr<platform::Texture> shrunk_;
};

}  // namespace qv::windows
