#include "net/runtime_core.h"

#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/timerfd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <span>

#include "net/readiness.h"
#include "platform/log.h"

namespace qv::net::detail {

namespace {

constexpr unsigned operations_per_turn = 128;
// How many turns may pass before epoll is polled although there is other work.
constexpr unsigned turns_between_polls = 64;

int checked(int result) {
    if (result < 0) end_program("the runtime cannot start: " + Error::from_system(errno).message());
    return result;
}

}  // namespace

void end_program(std::string_view why) {
    platform::log_error("net", "{}", why);
    std::abort();
}

Runtime::Runtime(bool virtual_time)
    : virtual_time_(virtual_time),
      epoll_fd_(checked(epoll_create1(EPOLL_CLOEXEC))),
      wake_fd_(checked(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK))),
      timer_fd_(checked(timerfd_create(CLOCK_MONOTONIC, TFD_CLOEXEC | TFD_NONBLOCK))) {
    // Edge-triggered, so neither needs to be read: every write and every expiry wakes one worker.
    watch(wake_fd_.get(), EPOLLIN);
    watch(timer_fd_.get(), EPOLLIN);
}

void Runtime::watch(int descriptor, std::uint32_t events) {
    epoll_event event{};
    event.events = events | EPOLLET;
    event.data.fd = descriptor;
    checked(epoll_ctl(epoll_fd_.get(), EPOLL_CTL_ADD, descriptor, &event));
}

// --- Workers --------------------------------------------------------------------------------------

void Runtime::work_for_ever() {
    turn.runtime = this;
    turn.is_worker = true;
    Lock lock(mutex_);
    for (unsigned turns = 1;; ++turns) {
        if (turns % turns_between_polls == 0 && idle_workers_ == 0) poll_events(lock, false);
        if (!run_next(lock)) poll_events(lock, true);
    }
}

void Runtime::work_until_ended(const Root& root) {
    Lock lock(mutex_);
    for (unsigned turns = 1; root.state_ != Root::State::ended; ++turns) {
        if (turns % turns_between_polls == 0) poll_events(lock, false);
        if (run_next(lock)) continue;
        poll_events(lock, false);
        if (first_queued_ != nullptr) continue;
        if (jobs_ == 0 && !timers_.empty()) {
            time_ = std::max(time_, timers_.front()->until_);
            fire_timers();
        } else {
            poll_events(lock, true);
        }
    }
}

void Runtime::end_everything() {
    Lock lock(mutex_);
    while (roots_ != nullptr || jobs_ > 0) {
        for (Root* root = roots_; root != nullptr; root = root->next_) {
            root->aborted_ = true;
            if (root->state_ == Root::State::waiting) queue(*root);
        }
        if (!run_next(lock)) poll_events(lock, true);
    }
}

bool Runtime::run_next(Lock& lock) {
    if (first_queued_ == nullptr) return false;
    Root& root = *first_queued_;
    first_queued_ = root.next_queued_;
    if (first_queued_ != nullptr) wake_worker();

    root.state_ = Root::State::running;
    bool ended = root.aborted_;
    Waiter* const waiter = root.woken_.first_;  // none when the task only begins
    if (waiter != nullptr && !ended) {
        root.woken_.remove(*waiter);
        waiter->waiting_ = false;
    }
    lock.unlock();

    turn.root = &root;
    turn.budget = operations_per_turn;
    if (!ended) {
        const auto coroutine = root.coroutine();
        turn.next = waiter != nullptr ? waiter->coroutine_ : coroutine;
        while (const auto next = std::exchange(turn.next, nullptr)) next.resume();
        ended = coroutine.done();
    }
    if (ended) root.end();
    turn.root = nullptr;

    lock.lock();
    if (ended) {
        root.state_ = Root::State::ended;
        (root.previous_ != nullptr ? root.previous_->next_ : roots_) = root.next_;
        if (root.next_ != nullptr) root.next_->previous_ = root.previous_;
        auto last = std::move(root.itself_);
        lock.unlock();
        last.reset();
        lock.lock();
    } else if (root.aborted_ || !root.woken_.empty()) {
        queue(root);
    } else {
        root.state_ = Root::State::waiting;
    }
    return true;
}

void Runtime::poll_events(Lock& lock, bool wait) {
    if (wait) ++idle_workers_;
    lock.unlock();
    std::array<epoll_event, 64> events;
    const int count = epoll_wait(epoll_fd_.get(), events.data(), events.size(), wait ? -1 : 0);
    lock.lock();
    if (wait) {
        --idle_workers_;
        wake_pending_ = false;
    }
    if (count <= 0) return;
    lock.unlock();
    bool timer_expired = false;
    bool woken = false;
    for (const epoll_event& event : std::span(events).first(static_cast<std::size_t>(count))) {
        if (event.data.fd == timer_fd_.get()) {
            timer_expired = true;
        } else if (event.data.fd == wake_fd_.get()) {
            woken = true;
        } else {
            deliver(event.data.fd, event.events);
        }
    }
    lock.lock();
    // Also a poll that does not wait can take the wake-up that was meant for an idle worker.
    if (woken) wake_pending_ = false;
    if (timer_expired) {
        timer_fd_expiry_ = Clock::time_point::max();
        fire_timers();
    }
}

// --- Tasks ----------------------------------------------------------------------------------------

void Runtime::start(std::shared_ptr<Root> root) {
    Root& started = *root;
    Lock lock(mutex_);
    started.runtime_ = this;
    started.itself_ = std::move(root);
    started.next_ = roots_;
    if (roots_ != nullptr) roots_->previous_ = &started;
    roots_ = &started;
    queue(started);
}

void Runtime::abort(Root& root) {
    Runtime& runtime = *root.runtime_;
    Lock lock(runtime.mutex_);
    root.aborted_ = true;
    if (root.state_ == Root::State::waiting) runtime.queue(root);
}

void Runtime::queue(Root& root) {
    // A worker that queues a single task comes to it itself at the end of its turn.
    const bool left_to_this_thread = turn.is_worker && turn.runtime == this && first_queued_ == nullptr;
    root.state_ = Root::State::queued;
    root.next_queued_ = nullptr;
    (first_queued_ != nullptr ? last_queued_->next_queued_ : first_queued_) = &root;
    last_queued_ = &root;
    if (!left_to_this_thread) wake_worker();
}

void Runtime::wake_worker() {
    if (idle_workers_ == 0 || wake_pending_) return;
    wake_pending_ = true;
    eventfd_write(wake_fd_.get(), 1);
}

void Runtime::begin(Waiter& waiter, std::coroutine_handle<> coroutine) {
    if (turn.root == nullptr) end_program("a coroutine waits outside of any task");
    waiter.coroutine_ = coroutine;
    waiter.root_ = turn.root;
    waiter.waiting_ = true;
    waiter.woken_ = false;
}

void Runtime::wake(Waiter& waiter) {
    Lock lock(mutex_);
    wake_locked(waiter);
}

void Runtime::wake_locked(Waiter& waiter) {
    Root& root = *waiter.root_;
    waiter.woken_ = true;
    root.woken_.append(waiter);
    if (root.state_ == Root::State::waiting) queue(root);
}

bool Runtime::forget(Waiter& waiter) {
    Lock lock(mutex_);
    if (!waiter.woken_) return false;
    waiter.list_->remove(waiter);
    return true;
}

// --- Timers ---------------------------------------------------------------------------------------

Clock::time_point Runtime::now() {
    if (!virtual_time_) return Clock::now();
    Lock lock(mutex_);
    return time_;
}

void Runtime::add_timer(Sleep& sleep, std::coroutine_handle<> coroutine) {
    begin(sleep.waiter_, coroutine);
    Lock lock(mutex_);
    timers_.push_back(&sleep);
    sift_up(&sleep, timers_.size() - 1);
    if (sleep.position_ == 0) arm_timer_fd();
}

void Runtime::remove_timer(Sleep& sleep) {
    Lock lock(mutex_);
    if (sleep.waiter_.woken_) {
        sleep.waiter_.list_->remove(sleep.waiter_);
    } else {
        drop_timer(sleep.position_);
    }
    sleep.waiter_.waiting_ = false;
}

void Runtime::fire_timers() {
    const auto time = virtual_time_ ? time_ : Clock::now();
    while (!timers_.empty() && timers_.front()->until_ <= time) {
        Waiter& waiter = timers_.front()->waiter_;
        drop_timer(0);
        wake_locked(waiter);
    }
    if (!timers_.empty()) arm_timer_fd();
}

// The timerfd may expire too early, when the timer that it was set for has gone; never too late.
void Runtime::arm_timer_fd() {
    const auto time = timers_.front()->until_;
    if (virtual_time_ || time >= timer_fd_expiry_) return;
    timer_fd_expiry_ = time;
    const auto since_boot = std::max(time.time_since_epoch(), Clock::duration(1));  // 0 would switch it off
    const auto seconds = std::chrono::floor<std::chrono::seconds>(since_boot);
    itimerspec when{};
    when.it_value.tv_sec = seconds.count();
    when.it_value.tv_nsec = (since_boot - seconds).count();
    timerfd_settime(timer_fd_.get(), TFD_TIMER_ABSTIME, &when, nullptr);
}

void Runtime::place(Sleep* sleep, std::size_t position) {
    timers_[position] = sleep;
    sleep->position_ = position;
}

void Runtime::sift_up(Sleep* sleep, std::size_t position) {
    while (position > 0) {
        const std::size_t parent = (position - 1) / 2;
        if (timers_[parent]->until_ <= sleep->until_) break;
        place(timers_[parent], position);
        position = parent;
    }
    place(sleep, position);
}

void Runtime::sift_down(Sleep* sleep, std::size_t position) {
    for (std::size_t child; (child = 2 * position + 1) < timers_.size(); position = child) {
        if (child + 1 < timers_.size() && timers_[child + 1]->until_ < timers_[child]->until_) ++child;
        if (sleep->until_ <= timers_[child]->until_) break;
        place(timers_[child], position);
    }
    place(sleep, position);
}

void Runtime::drop_timer(std::size_t position) {
    Sleep* const last = timers_.back();
    timers_.pop_back();
    if (position == timers_.size()) return;
    if (position > 0 && last->until_ < timers_[(position - 1) / 2]->until_) {
        sift_up(last, position);
    } else {
        sift_down(last, position);
    }
}

// --- Blocking jobs --------------------------------------------------------------------------------

void Runtime::job_begins() {
    if (!virtual_time_) return;
    Lock lock(mutex_);
    ++jobs_;
}

void Runtime::job_ends() {
    if (!virtual_time_) return;
    Lock lock(mutex_);
    --jobs_;
    wake_worker();  // time may go on
}

}  // namespace qv::net::detail
