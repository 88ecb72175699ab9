// Closes preview cores on threads of their own ("mpv-preview-close"), since that may take long. Any thread.
#pragma once

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <stop_token>

#include "src/windows/preview/preview_core.h"
#include "src/windows/preview/preview_layer.h"

namespace qv::windows {

// How long anybody waits for a close. A read from a stalled disk or share can hold one up without end.
inline constexpr std::chrono::seconds preview_close_timeout(2);

class CoreCloser : public std::enable_shared_from_this<CoreCloser> {
public:
    // The layer lets go of its picture with each core.
    explicit CoreCloser(std::shared_ptr<PreviewLayer> layer) : layer_(std::move(layer)) {}

    // Counts as an open core for as long as it is held. An opening holds one from its beginning to its end.
    using Slot = std::shared_ptr<void>;
    Slot reserve();

    // The core has a slot until it is closed. The last holder of the result begins the close and does not
    // wait for it, so it may hold a lock.
    std::shared_ptr<PreviewCore> adopt(std::unique_ptr<PreviewCore> core);

    // Waits until no more than `count` slots are held. False when the deadline or `cancel` comes first.
    bool wait_until_at_most(int count, platform::Deadline deadline, const std::stop_token& cancel = {});

private:
    const std::shared_ptr<PreviewLayer> layer_;
    std::mutex mutex_;
    std::condition_variable_any freed_;
    int slots_ = 0;
};

}  // namespace qv::windows
