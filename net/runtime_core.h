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

// Tasks that are ready stand in one queue for all workers. A worker without work waits for events: sockets,
// the alarm of the next timer, or a call from whoever has queued a task.
//
// One lock guards the queue, the timers and what each task has been woken for. It is held for moments only
// and always taken last, whatever other locks are held.
class Runtime {
public:
    explicit Runtime(bool own_time);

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
    void call_worker();
    bool run_next(Lock& lock);
    void poll_events(Lock& lock, bool wait);

    void fire_timers();
    void set_alarm();
    void sift_up(Sleep* sleep, std::size_t position);
    void sift_down(Sleep* sleep, std::size_t position);
    void place(Sleep* sleep, std::size_t position);
    void drop_timer(std::size_t position);

    const bool own_time_;
    const platform::Descriptor events_;
    const platform::Descriptor wake_fd_;
    const platform::Descriptor timer_fd_;

    std::mutex mutex_;
    Root* first_queued_ = nullptr;
    Root* last_queued_ = nullptr;
    Root* roots_ = nullptr;       // all that have not ended
    unsigned resting_ = 0;        // workers that wait for events
    bool called_ = false;         // one of them has been called and has not come yet
    std::vector<Sleep*> timers_;  // a heap with the earliest first
    Clock::time_point alarm_at_ = Clock::time_point::max();
    Clock::time_point time_ = Clock::now();  // the own time
    unsigned jobs_ = 0;                      // blocking jobs that hold up the own time
};

// The runtime that this thread belongs to; for plain threads the one that all of them share.
Runtime& current_runtime();

// For what cannot go on.
[[noreturn]] void end_program(std::string_view why);

}  // namespace qv::net::detail
