#include "platform/thread_pool.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <utility>

#include "platform/threads.h"

namespace qv::platform {

using Job = std::move_only_function<void()>;

struct ThreadPool::Shared {
    Shared(std::string given_name, std::chrono::milliseconds idle_time)
        : name(std::move(given_name)), keep_idle(idle_time) {}

    const std::string name;
    const std::chrono::milliseconds keep_idle;

    std::mutex mutex;
    std::condition_variable changed;
    std::deque<Job> jobs;  // each is promised to one of the waiting threads
    std::size_t free = 0;  // waiting threads that no job is promised to
    bool closed = false;

    void work(Job job) {
        while (job) {
            job();
            job = nullptr;
            job = next_job();
        }
    }

    Job next_job() {
        std::unique_lock lock(mutex);
        ++free;
        changed.wait_for(lock, keep_idle, [this] { return !jobs.empty() || closed; });
        if (jobs.empty()) {
            --free;
            return nullptr;
        }
        Job job = std::move(jobs.front());
        jobs.pop_front();
        return job;
    }
};

ThreadPool::ThreadPool(std::string name, std::chrono::milliseconds keep_idle)
    : shared_(std::make_shared<Shared>(std::move(name), keep_idle)) {}

ThreadPool::~ThreadPool() {
    std::lock_guard lock(shared_->mutex);
    shared_->closed = true;
    shared_->changed.notify_all();
}

Result<> ThreadPool::run(Job job) {
    {
        std::lock_guard lock(shared_->mutex);
        if (shared_->free > 0) {
            --shared_->free;
            shared_->jobs.push_back(std::move(job));
            shared_->changed.notify_one();
            return {};
        }
    }
    return start_detached_thread(shared_->name, [shared = shared_, first = std::move(job)]() mutable {
        shared->work(std::move(first));
    });
}

}  // namespace qv::platform
