// The runtime that carries all asynchronous work of the program: two worker threads that run tasks and wait
// in epoll for sockets and timers, and a pool with a thread for every blocking job. It starts when first
// used and never ends.
//
//     spawn(serve(std::move(listener)));                       // runs in the background
//
//     auto reading = spawn_blocking([path] { return platform::read_file(path); });
//     QV_CO_TRY(auto text, co_await reading);                  // in a task
//
//     auto answer = block_on(ask(server, "status"));           // on a plain thread
//
// A task that computes or blocks for long holds up others, even while the second worker is idle: a single
// task that it spawns or wakes runs only after its turn. Hashing, key exchange and file access belong in
// spawn_blocking, or in run_blocking (blocking.h) where their number needs a bound.
//
// How to write tasks stands in task.h, how to combine them in race.h, what they share in sync.h and queue.h,
// and how to end many of them in cancel.h. test_runtime.h makes an hour of waiting take a millisecond.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <exception>
#include <expected>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>

#include "base/result.h"
#include "net/race.h"
#include "net/task.h"
#include "net/timer.h"
#include "net/waiter.h"

namespace qv::net {

// Why a background task returned no result: it was aborted, an exception left it, or the system had no
// thread for a blocking job.
class TaskEnd {
public:
    explicit TaskEnd(std::uint64_t task, std::exception_ptr exception = nullptr)
        : task_(task), exception_(std::move(exception)) {}

    bool is_cancelled() const { return exception_ == nullptr; }

    // "task 7 was cancelled", `task 7 panicked with message "out of range"`, or "task 7 panicked" when the
    // exception has no text.
    std::string text() const;
    // The same as an error, so that QV_CO_TRY hands it up.
    operator Error() const { return Error(text(), is_cancelled() ? ErrorKind::cancelled : ErrorKind::other); }

    const std::exception_ptr& exception() const { return exception_; }

private:
    std::uint64_t task_;
    std::exception_ptr exception_;
};

namespace detail {

// What a background task or blocking job shares with its handle.
class Background {
public:
    Background();
    virtual ~Background() = default;
    virtual void abort() = 0;
    bool has_ended() {
        std::lock_guard lock(mutex);
        return ended;
    }

    const std::uint64_t number;

    std::mutex mutex;
    bool ended = false;
    WaiterList joining;
    std::condition_variable* blocked = nullptr;  // the plain thread that waits for the end

protected:
    void report_end();
    TaskEnd cancelled() const { return TaskEnd(number); }
    TaskEnd panicked(std::exception_ptr exception) const;
};

template <class T>
class Outcome : public Background {
public:
    std::optional<std::expected<T, TaskEnd>> value;  // set before the end is reported, then the handle's
};

// A coroutine that runs by itself. Everything but the type of its result is done in runtime.cpp.
class Root {
public:
    virtual ~Root() = default;

private:
    friend class Runtime;
    virtual std::coroutine_handle<> coroutine() const = 0;
    virtual void end() noexcept = 0;  // takes the result of a finished coroutine; destroys it in any case

    enum class State : std::uint8_t { waiting, queued, running, ended };

    Runtime* runtime_ = nullptr;
    std::shared_ptr<Root> itself_;  // until it ends
    // Guarded by the runtime's lock.
    WaiterList woken_;
    Root* next_queued_ = nullptr;
    Root* previous_ = nullptr;
    Root* next_ = nullptr;
    State state_ = State::waiting;
    bool aborted_ = false;
};

void start(std::shared_ptr<Root> root);
void run_to_end(std::shared_ptr<Root> root, Background& background);
void abort(Root& root);

template <class T>
class BackgroundTask final : public Outcome<T>, public Root {
public:
    explicit BackgroundTask(Task<T> task) : task_(std::move(task)) {}
    void abort() override {
        if (!this->has_ended()) detail::abort(*this);  // a test's runtime may have gone with its tasks
    }

private:
    std::coroutine_handle<> coroutine() const override { return task_->coroutine(); }
    void end() noexcept override {
        if (auto coroutine = task_->coroutine(); !coroutine.done()) {
            this->value.emplace(std::unexpected(this->cancelled()));
        } else if (auto& promise = coroutine.promise(); promise.exception) {
            this->value.emplace(std::unexpected(this->panicked(std::move(promise.exception))));
        } else if constexpr (std::is_void_v<T>) {
            this->value.emplace();
        } else {
            this->value.emplace(promise.take());
        }
        task_.reset();
        this->report_end();
    }

    std::optional<Task<T>> task_;
};

class BlockingJob {
public:
    virtual ~BlockingJob() = default;
    virtual void run() noexcept = 0;
    virtual void fail(std::exception_ptr reason) noexcept = 0;  // in place of run()
};
void start(std::shared_ptr<BlockingJob> job);

template <class Function, class T>
class BackgroundJob final : public Outcome<T>, public BlockingJob {
public:
    explicit BackgroundJob(Function function) : function_(std::move(function)) {}
    void abort() override { aborted_ = true; }

    void run() noexcept override {
        if (aborted_) {
            this->value.emplace(std::unexpected(this->cancelled()));
        } else {
            try {
                if constexpr (std::is_void_v<T>) {
                    (*function_)();
                    this->value.emplace();
                } else {
                    this->value.emplace((*function_)());
                }
            } catch (...) {
                this->value.emplace(std::unexpected(this->panicked(std::current_exception())));
            }
        }
        function_.reset();
        this->report_end();
    }
    void fail(std::exception_ptr reason) noexcept override {
        this->value.emplace(std::unexpected(this->panicked(std::move(reason))));
        function_.reset();
        this->report_end();
    }

private:
    std::optional<Function> function_;
    std::atomic<bool> aborted_ = false;
};

}  // namespace detail

// Waits until a background task has ended and everything it owned is destroyed: its sockets are closed and
// their ports free. Dropping this, as race and with_timeout do, leaves the task running.
class TaskEnded {
public:
    explicit TaskEnded(std::shared_ptr<detail::Background> task) : task_(std::move(task)) {}

    bool await_ready() const noexcept { return false; }
    bool await_suspend(std::coroutine_handle<> coroutine);
    void await_resume() const noexcept {}

protected:
    detail::Background& task() const { return *task_; }

private:
    std::shared_ptr<detail::Background> task_;
    Waiter waiter_;
};

// The same wait, which then takes the task's result.
template <class T>
class Joining : public TaskEnded {
public:
    explicit Joining(std::shared_ptr<detail::Outcome<T>> task) : TaskEnded(std::move(task)) {}

    std::expected<T, TaskEnd> await_resume() {
        return *std::exchange(static_cast<detail::Outcome<T>&>(task()).value, std::nullopt);
    }
};

// A background task, seen from outside. Dropping the handle leaves the task running.
template <class T = void>
class JoinHandle {
public:
    explicit JoinHandle(std::shared_ptr<detail::Outcome<T>> task) : task_(std::move(task)) {}

    // Ends the task at the point where it waits or next will, and releases all it holds. Returns at once:
    // await ended() to know that it is gone. A blocking job that runs already cannot be stopped.
    void abort() const { task_->abort(); }

    bool is_finished() const { return task_->has_ended(); }

    // Any number of tasks may wait for this, any number of times.
    TaskEnded ended() const { return TaskEnded(task_); }

    // The result: std::expected<T, TaskEnd>. Only one waits for it, and only once.
    //     auto reading = spawn_blocking(…);
    //     auto text = co_await reading;
    //     auto text = co_await with_timeout(5s, reading.result());     // the task outlives the time-out
    // Only a handle with a name can be awaited; task.h explains why.
    Joining<T> operator co_await() & { return result(); }
    void operator co_await() && = delete;
    Joining<T> result() const { return Joining<T>(task_); }

private:
    friend class AbortOnDrop;
    std::shared_ptr<detail::Outcome<T>> task_;
};

// Aborts its task when it is destroyed. The task ends a moment later, and may be running on another thread
// until then, so it must not refer to the owner of this object: it owns or shares all that it uses.
//     AbortOnDrop reader(spawn(read_frames(stream, frames)));
class AbortOnDrop {
public:
    template <class T>
    explicit AbortOnDrop(JoinHandle<T> handle) : task_(std::move(handle.task_)) {}
    AbortOnDrop(AbortOnDrop&&) = default;
    AbortOnDrop& operator=(AbortOnDrop&& other) noexcept {
        std::swap(task_, other.task_);
        return *this;
    }
    ~AbortOnDrop() {
        if (task_) task_->abort();
    }

    // May be kept and awaited after this object is gone.
    TaskEnded ended() const { return TaskEnded(task_); }

private:
    std::shared_ptr<detail::Background> task_;
};

// Starts a task in the background. Any thread may call this.
template <class T>
JoinHandle<T> spawn(Task<T> task) {
    auto started = std::make_shared<detail::BackgroundTask<T>>(std::move(task));
    detail::start(std::shared_ptr<detail::Root>(started));
    return JoinHandle<T>(std::move(started));
}

// Runs a function that may block on a thread of its own. It owns its data, because whoever asked may be
// gone before it ends. Any thread may call this.
template <class Function>
auto spawn_blocking(Function function) {
    using T = std::invoke_result_t<Function&>;
    auto started = std::make_shared<detail::BackgroundJob<Function, T>>(std::move(function));
    detail::start(std::shared_ptr<detail::BlockingJob>(started));
    return JoinHandle<T>(std::move(started));
}

// Runs a task, or anything else that can be awaited, to its end while the calling thread waits; an exception
// goes on to the caller. For plain threads, blocking jobs included. Called from within a task it ends the
// program, because a worker that waits for a worker may wait for ever.
//     auto answer = block_on(with_timeout(20s, slot.receiver.receive()));
template <class Awaitable>
detail::ResultOf<Awaitable> block_on(Awaitable operation) {
    auto task = std::make_shared<detail::BackgroundTask<detail::ResultOf<Awaitable>>>(
        detail::as_task(std::move(operation)));
    detail::run_to_end(task, *task);
    if (!*task->value) std::rethrow_exception(task->value->error().exception());
    return *std::move(*task->value);
}

// Starts the shared runtime now, so that the first task need not wait for its threads.
void start_net_runtime();

// block_on() and spawn_blocking() under names that tell a reader far from here where the work runs.
template <class Awaitable>
auto block_on_net_runtime(Awaitable operation) {
    return block_on(std::move(operation));
}
template <class Function>
auto spawn_blocking_on_net_runtime(Function function) {
    return spawn_blocking(std::move(function));
}

}  // namespace qv::net
