// The memory that a window's frames are painted into without a graphics card. For platform/linux only.
#pragma once

#include <memory>

#include "platform/linux/shared_pixels.h"
#include "platform/locked.h"

namespace qv::platform {

// One canvas serves every size that fits into it. Any thread; no lock is held while memory is allocated.
class CanvasMemory {
public:
    // Returns pixels that are enough for a frame of this size.
    Result<std::shared_ptr<SharedPixels>> reserve(Size size);

private:
    Locked<std::shared_ptr<SharedPixels>> pixels_;
};

}  // namespace qv::platform
