#include "src/windows/preview/core_closer.h"

#include <utility>

#include "platform/threads.h"
#include "src/windows/preview/preview_log.h"

namespace qv::windows {

CoreCloser::Slot CoreCloser::reserve() {
    Slot slot(this, [self = shared_from_this()](void*) {
        const std::scoped_lock lock(self->mutex_);
        --self->slots_;
        self->freed_.notify_all();
    });
    const std::scoped_lock lock(mutex_);
    ++slots_;
    return slot;
}

std::shared_ptr<PreviewCore> CoreCloser::adopt(std::unique_ptr<PreviewCore> core) {
    return {core.release(), [layer = layer_, slot = reserve()](PreviewCore* unused) mutable {
                auto close = [layer, held = std::move(slot),
                              owned = std::unique_ptr<PreviewCore>(unused)]() mutable {
                    layer->release_when_hidden();  // first: after a slow close the picture is the next core's
                    owned.reset();
                };
                // Without a thread the work is dropped, which closes the core here.
                const auto started = platform::start_detached_thread("mpv-preview-close", std::move(close));
                if (!started) log_preview("closing a core: {}", started.error().message());
            }};
}

bool CoreCloser::wait_until_at_most(int count, platform::Deadline deadline, const std::stop_token& cancel) {
    std::unique_lock lock(mutex_);
    return freed_.wait_until(lock, cancel, deadline.at(), [&] { return slots_ <= count; });
}

}  // namespace qv::windows
