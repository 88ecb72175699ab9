#include "src/windows/pace/render_signal.h"

#include "platform/word_wait.h"

namespace qv::windows {

void RenderSignal::notify(Redraw redraw) {
    if (redraw == Redraw::yes) redraw_.store(true);
    notifications_.fetch_add(1);
    platform::wake_one(notifications_);
}

void RenderSignal::render_update_callback(void* signal) { static_cast<RenderSignal*>(signal)->notify(); }

void RenderSignal::wait(platform::Deadline deadline) {
    platform::wait_while_equal(notifications_, seen_, deadline);
    seen_ = notifications_.load();
}

}  // namespace qv::windows
