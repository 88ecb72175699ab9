// The memory that a window's frames are painted into without a graphics card. For platform/linux only.
#pragma once

#include <atomic>
#include <memory>

#include "platform/clock.h"
#include "platform/linux/shared_pixels.h"
#include "platform/locked.h"

namespace qv::platform {

// One canvas serves every size that fits into it. Any thread; no lock is held while memory is allocated.
class CanvasMemory {
public:
    // Returns pixels that are enough for a frame of this size.
    Result<std::shared_ptr<SharedPixels>> reserve(Size size);

    // Frees the pixels when nobody has reserved them for a second: a film that fills the window needs none.
    void release_if_idle();

private:
    Locked<std::shared_ptr<SharedPixels>> pixels_;
    std::atomic<Clock::time_point> last_reserved_;
};

}  // namespace qv::platform
