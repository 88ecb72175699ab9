#include "net/runtime.h"

#include <fmt/format.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/timerfd.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <ctime>
#include <vector>

#include "base/text.h"
#include "net/readiness.h"
#include "net/test_runtime.h"
#include "platform/descriptor.h"
#include "platform/log.h"
#include "platform/thread_pool.h"
#include "platform/threads.h"

namespace qv::net {

namespace detail {

thread_local constinit Turn turn;

namespace {

constexpr unsigned operations_per_turn = 128;
// How many turns may pass before the sockets are looked at although there is other work.
constexpr unsigned turns_between_looks = 64;

[[noreturn]] void end_program(std::string_view why) {
    platform::log_error("net", "{}", why);
    std::abort();
}

int checked(int result) {
    if (result < 0) end_program("the runtime cannot start: " + Error::from_system(errno).message());
    return result;
}

}  // namespace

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
    void look_for_events(Lock& lock, bool wait);

    void fire_timers();
    void set_alarm();
    void sift_up(Sleep* sleep, std::size_t position);
    void sift_down(Sleep* sleep, std::size_t position);
    void place(Sleep* sleep, std::size_t position);
    void drop_timer(std::size_t position);

    const bool own_time_;
    const platform::Descriptor events_;
    const platform::Descriptor call_;
    const platform::Descriptor alarm_;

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

namespace {

Runtime& shared_runtime() {
    static Runtime& runtime = []() -> Runtime& {
        auto* made = new Runtime(false);
        for (int i = 0; i < 2; ++i) {
            if (auto started = platform::start_detached_thread("qv-net", [made] { made->work_for_ever(); });
                !started)
                end_program("the runtime cannot start: " + started.error().message());
        }
        return *made;
    }();
    return runtime;
}

Runtime& current_runtime() { return turn.runtime != nullptr ? *turn.runtime : shared_runtime(); }

}  // namespace

Runtime::Runtime(bool own_time)
    : own_time_(own_time),
      events_(checked(epoll_create1(EPOLL_CLOEXEC))),
      call_(checked(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK))),
      alarm_(checked(timerfd_create(CLOCK_MONOTONIC, TFD_CLOEXEC | TFD_NONBLOCK))) {
    // Edge-triggered, so neither needs to be read: every call and every alarm wakes one worker.
    watch(call_.get(), EPOLLIN);
    watch(alarm_.get(), EPOLLIN);
}

void Runtime::watch(int descriptor, std::uint32_t events) {
    epoll_event event{};
    event.events = events | EPOLLET;
    event.data.fd = descriptor;
    checked(epoll_ctl(events_.get(), EPOLL_CTL_ADD, descriptor, &event));
}

// --- Workers --------------------------------------------------------------------------------------

void Runtime::work_for_ever() {
    turn.runtime = this;
    turn.works = true;
    Lock lock(mutex_);
    for (unsigned turns = 1;; ++turns) {
        if (turns % turns_between_looks == 0 && resting_ == 0) look_for_events(lock, false);
        if (!run_next(lock)) look_for_events(lock, true);
    }
}

void Runtime::work_until_ended(const Root& root) {
    Lock lock(mutex_);
    for (unsigned turns = 1; root.state_ != Root::State::ended; ++turns) {
        if (turns % turns_between_looks == 0) look_for_events(lock, false);
        if (run_next(lock)) continue;
        look_for_events(lock, false);
        if (first_queued_ != nullptr) continue;
        if (jobs_ == 0 && !timers_.empty()) {
            time_ = std::max(time_, timers_.front()->until_);
            fire_timers();
        } else {
            look_for_events(lock, true);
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
        if (!run_next(lock)) look_for_events(lock, true);
    }
}

bool Runtime::run_next(Lock& lock) {
    if (first_queued_ == nullptr) return false;
    Root& root = *first_queued_;
    first_queued_ = root.next_queued_;
    if (first_queued_ != nullptr) call_worker();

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

void Runtime::look_for_events(Lock& lock, bool wait) {
    if (wait) ++resting_;
    lock.unlock();
    std::array<epoll_event, 64> events;
    const int count = epoll_wait(events_.get(), events.data(), events.size(), wait ? -1 : 0);
    lock.lock();
    if (wait) {
        --resting_;
        called_ = false;
    }
    if (count <= 0) return;
    lock.unlock();
    bool alarm = false;
    for (const epoll_event& event : std::span(events).first(static_cast<std::size_t>(count))) {
        if (event.data.fd == alarm_.get()) {
            alarm = true;
        } else if (event.data.fd != call_.get()) {
            deliver(event.data.fd, event.events);
        }
    }
    lock.lock();
    if (alarm) {
        alarm_at_ = Clock::time_point::max();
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
    const bool left_to_this_thread = turn.works && turn.runtime == this && first_queued_ == nullptr;
    root.state_ = Root::State::queued;
    root.next_queued_ = nullptr;
    (first_queued_ != nullptr ? last_queued_->next_queued_ : first_queued_) = &root;
    last_queued_ = &root;
    if (!left_to_this_thread) call_worker();
}

void Runtime::call_worker() {
    if (resting_ == 0 || called_) return;
    called_ = true;
    eventfd_write(call_.get(), 1);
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
    if (!own_time_) return Clock::now();
    Lock lock(mutex_);
    return time_;
}

void Runtime::add_timer(Sleep& sleep, std::coroutine_handle<> coroutine) {
    begin(sleep.waiter_, coroutine);
    Lock lock(mutex_);
    timers_.push_back(&sleep);
    sift_up(&sleep, timers_.size() - 1);
    if (sleep.position_ == 0) set_alarm();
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
    const auto time = own_time_ ? time_ : Clock::now();
    while (!timers_.empty() && timers_.front()->until_ <= time) {
        Waiter& waiter = timers_.front()->waiter_;
        drop_timer(0);
        wake_locked(waiter);
    }
    if (!timers_.empty()) set_alarm();
}

// The alarm may ring too early, when the timer that it was set for has gone; never too late.
void Runtime::set_alarm() {
    const auto time = timers_.front()->until_;
    if (own_time_ || time >= alarm_at_) return;
    alarm_at_ = time;
    const auto since_boot = std::max(time.time_since_epoch(), Clock::duration(1));  // 0 would switch it off
    const auto seconds = std::chrono::floor<std::chrono::seconds>(since_boot);
    itimerspec when{};
    when.it_value.tv_sec = seconds.count();
    when.it_value.tv_nsec = (since_boot - seconds).count();
    timerfd_settime(alarm_.get(), TFD_TIMER_ABSTIME, &when, nullptr);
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
    if (!own_time_) return;
    Lock lock(mutex_);
    ++jobs_;
}

void Runtime::job_ends() {
    if (!own_time_) return;
    Lock lock(mutex_);
    --jobs_;
    call_worker();  // time may go on
}

// --- What the headers' templates call -------------------------------------------------------------

void start(std::shared_ptr<Root> root) { current_runtime().start(std::move(root)); }

void abort(Root& root) { Runtime::abort(root); }

void run_to_end(std::shared_ptr<Root> root, Background& background) {
    if (turn.root != nullptr) end_program("block_on was called from within a task");
    Runtime& runtime = current_runtime();
    const Root& started = *root;
    runtime.start(std::move(root));
    if (turn.works) {  // a test's thread
        runtime.work_until_ended(started);
        return;
    }
    if (turn.runtime != nullptr) runtime.job_ends();  // a blocking job does nothing while it waits
    {
        std::condition_variable ended;
        std::unique_lock lock(background.mutex);
        background.blocked = &ended;
        ended.wait(lock, [&] { return background.ended; });
    }
    if (turn.runtime != nullptr) runtime.job_begins();
}

void start(std::shared_ptr<BlockingJob> job) {
    static auto& pool = *new platform::ThreadPool("qv-net");
    Runtime& runtime = current_runtime();
    runtime.job_begins();
    auto started = pool.run([&runtime, job = std::move(job)]() mutable {
        turn.runtime = &runtime;
        job->run();
        job.reset();
        turn.runtime = nullptr;
        runtime.job_ends();
    });
    if (!started) end_program(started.error().message());
}

void watch(int descriptor) { current_runtime().watch(descriptor, EPOLLIN | EPOLLOUT | EPOLLRDHUP); }

std::size_t choose(std::size_t count) {
    thread_local constinit std::uint32_t state = 2463534242;
    state ^= state << 13;
    state ^= state >> 17;
    state ^= state << 5;
    return state % count;
}

Background::Background()
    : number([] {
          static constinit std::atomic<std::uint64_t> last = 0;
          return ++last;
      }()) {}

void Background::tell_end() {
    std::lock_guard lock(mutex);
    ended = true;
    joining.wake_all();
    if (blocked != nullptr) blocked->notify_one();
}

TaskEnd Background::panicked(std::exception_ptr exception) const {
    TaskEnd end(number, std::move(exception));
    platform::log_error("net", "{}", end.text());
    return end;
}

}  // namespace detail

std::string TaskEnd::text() const {
    if (is_cancelled()) return fmt::format("task {} was cancelled", task_);
    try {
        std::rethrow_exception(exception_);
    } catch (const std::exception& exception) {
        return fmt::format("task {} panicked with message {}", task_, quoted(exception.what()));
    } catch (...) {
        return fmt::format("task {} panicked", task_);
    }
}

void start_net_runtime() { detail::shared_runtime(); }

// --- Waiting --------------------------------------------------------------------------------------

void Waiter::wait(std::coroutine_handle<> coroutine, WaiterList& list, std::mutex& guard) {
    detail::Runtime::begin(*this, coroutine);
    guard_ = &guard;
    list.append(*this);
}

bool Waiter::leave() noexcept {
    waiting_ = false;
    if (guard_ != nullptr) {
        std::lock_guard lock(*guard_);
        if (!woken_) {
            list_->remove(*this);
            return false;
        }
    }
    return detail::Runtime::of(*this).forget(*this);
}

bool WaiterList::wake_first() {
    if (first_ == nullptr) return false;
    Waiter& waiter = *first_;
    remove(waiter);
    detail::Runtime::of(waiter).wake(waiter);
    return true;
}

void WaiterList::wake_all() {
    while (wake_first()) {
    }
}

void WaiterList::append(Waiter& waiter) {
    waiter.list_ = this;
    waiter.next_ = nullptr;
    waiter.previous_ = last_;
    (last_ != nullptr ? last_->next_ : first_) = &waiter;
    last_ = &waiter;
}

void WaiterList::remove(Waiter& waiter) {
    (waiter.previous_ != nullptr ? waiter.previous_->next_ : first_) = waiter.next_;
    (waiter.next_ != nullptr ? waiter.next_->previous_ : last_) = waiter.previous_;
}

Clock::time_point now() {
    return detail::turn.runtime != nullptr ? detail::turn.runtime->now() : Clock::now();
}

void Sleep::await_suspend(std::coroutine_handle<> coroutine) {
    detail::current_runtime().add_timer(*this, coroutine);
}

void Sleep::cancel() { detail::Runtime::of(waiter_).remove_timer(*this); }

void Yield::await_suspend(std::coroutine_handle<> coroutine) {
    detail::Runtime::begin(waiter_, coroutine);
    detail::turn.runtime->wake(waiter_);
}

void Interval::advance() {
    // Punctual ticks keep their rhythm. Five milliseconds are what a busy machine takes now and then.
    const auto time = now();
    next_ = (time - next_ > std::chrono::milliseconds(5) ? time : next_) + period_;
}

// --- Tests ----------------------------------------------------------------------------------------

TestRuntime::TestRuntime() : runtime_(std::make_unique<detail::Runtime>(true)) {
    detail::turn.runtime = runtime_.get();
    detail::turn.works = true;
}

TestRuntime::~TestRuntime() {
    runtime_->end_everything();
    detail::turn.runtime = nullptr;
    detail::turn.works = false;
}

}  // namespace qv::net
