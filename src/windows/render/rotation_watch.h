// Whether the frames at mpv's video output still have to be rotated.
//
// libmpv's output claims that it can rotate by quarter turns, but its software renderer cannot: it aborts the
// process on such a frame. No property reports the output's own state (`video-out-params` is that of the
// filters, which run ahead), and the render thread may not wait for the core anyway. The log does: mpv writes
// "reconfig to … rot=90" before it queues the first such frame, and queues none while one waits to be taken.
#pragma once

#include <memory>

#include "base/result.h"
#include "src/windows/mpv/mpv.h"

namespace qv::windows {

// For one thread.
class RotationWatch {
public:
    // To be called before the render context is made. `core` must outlive the result.
    static Result<RotationWatch> start(const Mpv& core);

    // Reads what mpv has logged meanwhile, without waiting. To be called for every frame, also for a skipped
    // one, since mpv keeps only so many lines.
    void update();
    bool rotated() const { return rotated_; }

private:
    explicit RotationWatch(std::unique_ptr<Mpv> client) : mpv_(std::move(client)) {}

    std::unique_ptr<Mpv> mpv_;
    bool rotated_ = false;
};

}  // namespace qv::windows
