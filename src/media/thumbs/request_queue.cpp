#include "src/media/thumbs/request_queue.h"

#include <algorithm>

namespace qv::media {

bool RequestQueue::Ticket::wait_for_turn(platform::Clock::time_point until) const {
    std::unique_lock lock(queue_->mutex_);
    return queue_->changed_.wait_until(lock, until, [this] { return *queue_->waiting_.begin() == number(); });
}

void RequestQueue::Ticket::Leave::operator()(RequestQueue* queue) const {
    const std::scoped_lock lock(queue->mutex_);
    queue->waiting_.erase(number);
    queue->changed_.notify_all();
}

RequestQueue::Ticket RequestQueue::enqueue() {
    const std::scoped_lock lock(mutex_);
    waiting_.insert(next_number_);
    return {*this, next_number_++};
}

std::size_t RequestQueue::length() {
    const std::scoped_lock lock(mutex_);
    return waiting_.size();
}

void RequestQueue::cancel_jobs_before(Number number) {
    const std::scoped_lock lock(mutex_);
    first_live_job_ = std::max(first_live_job_, number);
    changed_.notify_all();
}

void RequestQueue::cancel_all_jobs() { cancel_jobs_before(enqueue().number()); }

bool RequestQueue::is_cancelled(Number job) {
    const std::scoped_lock lock(mutex_);
    return job < first_live_job_;
}

bool RequestQueue::sleep(Number job, platform::Clock::duration pause) {
    std::unique_lock lock(mutex_);
    return !changed_.wait_for(lock, pause, [&] { return job < first_live_job_; });
}

bool RequestQueue::wait_until_empty(Number job, platform::Clock::duration timeout) {
    std::unique_lock lock(mutex_);
    changed_.wait_for(lock, timeout, [&] { return job < first_live_job_ || waiting_.empty(); });
    return job >= first_live_job_;
}

}  // namespace qv::media
