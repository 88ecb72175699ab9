// Closes preview cores on threads of their own ("mpv-preview-close"), since that may take long. Any thread.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <stop_token>

#include "src/windows/preview/preview_core.h"
#include "src/windows/preview/preview_layer.h"

namespace qv::windows {

class CoreCloser : public std::enable_shared_from_this<CoreCloser> {
public:
    // The layer lets go of its picture with each core.
    explicit CoreCloser(std::shared_ptr<PreviewLayer> layer) : layer_(std::move(layer)) {}

    // Counts as an open core for as long as it is held. To be taken before an opening.
    using Slot = std::shared_ptr<void>;
    Slot reserve();

    // The last holder of the result begins the close and does not wait for it, so it may hold a lock.
    std::shared_ptr<PreviewCore> adopt(std::unique_ptr<PreviewCore> core, Slot slot);

    // Waits until no more than `count` slots are held. False when the deadline or `cancel` comes first.
    bool wait_until_at_most(int count, platform::Deadline deadline, const std::stop_token& cancel = {});

private:
    const std::shared_ptr<PreviewLayer> layer_;
    std::mutex mutex_;
    std::condition_variable_any freed_;
    int slots_ = 0;
};

}  // namespace qv::windows
