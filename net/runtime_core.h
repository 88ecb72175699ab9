// The class behind runtime.h, timer.h and waiter.h. Only their source files need it.
#pragma once

#include <coroutine>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string_view>
#include <vector>

#include "net/runtime.h"
#include "net/timer.h"
#include "net/waiter.h"
#include "platform/descriptor.h"

namespace qv::net::detail {

// Tasks that are ready stand in one run queue for all workers. An idle worker waits in epoll, edge-triggered:
// for sockets, for a timerfd set to the next timer, and for an eventfd written by whoever queues a task.
//
// One lock guards the queue, the timers and what each task has been woken for. It is held for moments only
// and always taken last, whatever other locks are held.
class Runtime {
public:
    explicit Runtime(bool virtual_time);

    void work_for_ever();
    void work_until_ended(const Root& root);
    void end_everything();

    void start(std::shared_ptr<Root> root);
    static void abort(Root& root);

    static Runtime& of(const Waiter& waiter) { return *waiter.root_->runtime_; }
    static void begin(Waiter& waiter, std::coroutine_handle<> coroutine);
    void wake(Waiter& waiter);
    bool forget(Waiter& waiter);  // true when it had been woken

    void add_timer(Sleep& sleep, std::coroutine_handle<> coroutine);
    void remove_timer(Sleep& sleep);
    Clock::time_point now();

    void job_begins();
    void job_ends();

    void watch(int descriptor, std::uint32_t events);

private:
    using Lock = std::unique_lock<std::mutex>;

    void wake_locked(Waiter& waiter);
    void queue(Root& root);
    void wake_worker();
    bool run_next(Lock& lock);
    void poll_events(Lock& lock, bool wait);

    void fire_timers();
    void arm_timer_fd();
    void sift_up(Sleep* sleep, std::size_t position);
    void sift_down(Sleep* sleep, std::size_t position);
    void place(Sleep* sleep, std::size_t position);
    void drop_timer(std::size_t position);

    const bool virtual_time_;
    const platform::Descriptor epoll_fd_;
    const platform::Descriptor wake_fd_;
    const platform::Descriptor timer_fd_;

    std::mutex mutex_;
    Root* first_queued_ = nullptr;
    Root* last_queued_ = nullptr;
    Root* roots_ = nullptr;       // all that have not ended
    unsigned idle_workers_ = 0;   // blocked in epoll_wait
    bool wake_pending_ = false;   // wake_fd_ was written and nobody has taken the event yet
    std::vector<Sleep*> timers_;  // a binary min-heap
    Clock::time_point timer_fd_expiry_ = Clock::time_point::max();
    Clock::time_point time_ = Clock::now();  // the virtual time
    unsigned jobs_ = 0;                      // blocking jobs that hold up the virtual time
};

// The runtime that this thread belongs to; for plain threads the one that all of them share.
Runtime& current_runtime();

// For what cannot go on.
[[noreturn]] void end_program(std::string_view why);

}  // namespace qv::net::detail
