#include "src/windows/pace/render_signal.h"

#include "platform/word_wait.h"

namespace qv::windows {

void RenderSignal::ring(Redraw redraw) {
    if (redraw == Redraw::yes) redraw_.store(true);
    rings_.fetch_add(1);
    platform::wake_one(rings_);
}

void RenderSignal::notify_from_mpv(void* signal) { static_cast<RenderSignal*>(signal)->ring(); }

void RenderSignal::wait(platform::Deadline deadline) {
    platform::wait_while_equal(rings_, heard_, deadline);
    heard_ = rings_.load();
}

}  // namespace qv::windows
