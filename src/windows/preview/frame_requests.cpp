#include "src/windows/preview/frame_requests.h"

#include <utility>

#include "src/windows/preview/preview_log.h"

namespace qv::windows {

using platform::Clock;

FrameRequest FrameRequests::submit(double position) {
    const std::scoped_lock lock(mutex_);
    const FrameRequest request{++newest_, position, Clock::now()};
    waiting_ = request;
    changed_.notify_all();
    return request;
}

Result<ExactFrame> FrameRequests::wait_for(const FrameRequest& request, std::chrono::seconds timeout) {
    std::unique_lock lock(mutex_);
    changed_.wait_for(lock, timeout, [&] {
        return answered_ == request.number || closed_ || newest_ != request.number || error_;
    });
    if (answered_ == request.number) return answer_;
    if (closed_) return fail("the preview core was closed", ErrorKind::cancelled);
    if (newest_ != request.number) return fail("superseded", ErrorKind::cancelled);
    if (error_) return fail(*error_);
    return fail(fmt::format("no frame at {:.3f} within {:.1f} s", request.position, in_seconds(timeout)));
}

Result<Clock::time_point> FrameRequests::wait_for_first_frame(platform::Deadline deadline,
                                                              const std::stop_token& cancel) {
    std::unique_lock lock(mutex_);
    changed_.wait_until(lock, cancel, deadline.at(), [&] { return first_frame_ || error_ || closed_; });
    if (first_frame_) return *first_frame_;
    return fail(error_.value_or(Error("the preview core showed no first frame")));
}

void FrameRequests::close() {
    const std::scoped_lock lock(mutex_);
    closed_ = true;
    changed_.notify_all();
}

bool FrameRequests::closed() const {
    const std::scoped_lock lock(mutex_);
    return closed_;
}

bool FrameRequests::failed() const {
    const std::scoped_lock lock(mutex_);
    return error_.has_value();
}

std::optional<FrameRequest> FrameRequests::take() {
    const std::scoped_lock lock(mutex_);
    return std::exchange(waiting_, std::nullopt);
}

void FrameRequests::answer(const FrameRequest& request, ExactFrame frame) {
    const std::scoped_lock lock(mutex_);
    answered_ = request.number;
    answer_ = std::move(frame);
    changed_.notify_all();
}

void FrameRequests::report_first_frame(Clock::time_point at) {
    const std::scoped_lock lock(mutex_);
    first_frame_ = at;
    changed_.notify_all();
}

void FrameRequests::report_failure(const Error& error) {
    const std::scoped_lock lock(mutex_);
    if (error_) return;
    log_preview("{}", error.message());
    error_ = error;
    changed_.notify_all();
}

}  // namespace qv::windows
