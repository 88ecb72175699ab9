// Task<T>: an operation that may wait without holding a thread.
//
//     Task<Result<Reply>> ask(std::shared_ptr<Stream> stream, std::string question) {
//         QV_CO_TRY(co_await stream->write(question));
//         QV_CO_TRY(auto reply, co_await with_timeout(5s, read_reply(stream)));
//         co_return reply;
//     }
//
// Calling such a function runs nothing yet; `co_await ask(…)` runs it inside the caller and returns its
// result. runtime.h starts tasks in the background.
//
// Cancelling means destroying: a Task that is dropped after it began ends at the point where it waits. Its
// locals are destroyed as if the function had returned there, so sockets close and locks are released by
// themselves.
//
// A background task and everything it awaits is run by one thread at a time: what belongs to it alone needs
// no lock. Between two waits it may change threads, so never hold a std::mutex across a co_await.
//
// How to write coroutines here. Parameters are taken by value, and a lambda that is a coroutine captures
// nothing: whatever was referred to is gone when the caller goes on before the coroutine ends.
//
// This compiler destroys some temporaries twice when they stand in one expression or declaration with a
// co_await. So beside a co_await there are
//     no braces that build a value        co_await send({.to = "x"})         Mail mail{.n = co_await next()}
//     no lambda that captures copies      co_await f([path] { … })
//     no ?: that chooses between objects  co_await f(ok ? name : other)
// Name the piece first:  const Mail mail{.to = "x"};  co_await send(mail);
// For the same reason a function that returns a Task has no braces as a default argument. And a coroutine
// that has a co_await in the condition of an if or a loop needs at least one local variable; name the
// condition. tools/lint finds all of these places; values that are plain bytes, such as numbers and spans,
// are safe.
#pragma once

#include <coroutine>
#include <exception>
#include <optional>
#include <type_traits>
#include <utility>

namespace qv::net {

template <class T = void>
class Task;

namespace detail {

class Root;
class Runtime;

// What this thread is doing for the runtime.
struct Turn {
    Runtime* runtime = nullptr;    // where tasks that this thread starts will run
    bool is_worker = false;        // whether this thread runs that runtime's tasks
    Root* root = nullptr;          // the background task that has its turn
    std::coroutine_handle<> next;  // what is resumed in place of the coroutine that has just ended
    unsigned budget = 0;           // operations that the turn may still do without waiting
};
extern thread_local constinit Turn turn;

// Cooperative scheduling: called before an operation that need not wait. False when the task has done so
// many of them in one turn that it must yield although it could go on.
inline bool spend_budget() {
    if (turn.budget == 0) return false;
    --turn.budget;
    return true;
}

// A coroutine starts inside the await_suspend of whoever awaits it. When it ends without having waited, its
// caller simply goes on; when it ends later, it names its caller as the next to run. Either way the stack
// is as deep as the calls are, however long a loop runs.
class PromiseBase {
public:
    std::coroutine_handle<> caller;  // only set once the coroutine has waited
    unsigned* others = nullptr;      // how many must end before the caller goes on, this one included
    std::exception_ptr exception;

    struct End {
        bool await_ready() const noexcept { return false; }
        template <class Promise>
        void await_suspend(std::coroutine_handle<Promise> self) const noexcept {
            PromiseBase& promise = self.promise();
            if (promise.others != nullptr && --*promise.others > 0 && !promise.exception) return;
            if (promise.caller) turn.next = promise.caller;
        }
        void await_resume() const noexcept {}
    };
    std::suspend_always initial_suspend() const noexcept { return {}; }
    End final_suspend() const noexcept { return {}; }
    void unhandled_exception() noexcept { exception = std::current_exception(); }
};

template <class T>
class Promise : public PromiseBase {
public:
    Task<T> get_return_object() noexcept;
    void return_value(T value) { value_.emplace(std::move(value)); }
    T take() {
        if (exception) std::rethrow_exception(std::move(exception));
        return *std::move(value_);
    }

private:
    std::optional<T> value_;
};

template <>
class Promise<void> : public PromiseBase {
public:
    Task<void> get_return_object() noexcept;
    void return_void() const noexcept {}
    void take() {
        if (exception) std::rethrow_exception(std::move(exception));
    }
};

}  // namespace detail

template <class T>
class [[nodiscard]] Task {
public:
    using Value = T;
    using promise_type = detail::Promise<T>;

    Task(Task&& other) noexcept : coroutine_(std::exchange(other.coroutine_, {})) {}
    Task& operator=(Task&& other) noexcept {
        Task gone(std::move(*this));
        coroutine_ = std::exchange(other.coroutine_, {});
        return *this;
    }
    ~Task() {
        if (coroutine_) coroutine_.destroy();
    }

    class Awaiter {
    public:
        explicit Awaiter(std::coroutine_handle<promise_type> coroutine) : coroutine_(coroutine) {}
        bool await_ready() const noexcept { return false; }
        bool await_suspend(std::coroutine_handle<> caller) const {
            coroutine_.resume();
            if (coroutine_.done()) return false;
            coroutine_.promise().caller = caller;
            return true;
        }
        T await_resume() const { return coroutine_.promise().take(); }

    private:
        std::coroutine_handle<promise_type> coroutine_;
    };
    Awaiter operator co_await() && noexcept { return Awaiter(coroutine_); }

    // For those who combine tasks: the coroutine itself. It stays this object's.
    std::coroutine_handle<promise_type> coroutine() const noexcept { return coroutine_; }

private:
    friend promise_type;
    explicit Task(std::coroutine_handle<promise_type> coroutine) noexcept : coroutine_(coroutine) {}

    std::coroutine_handle<promise_type> coroutine_;
};

template <class T>
Task<T> detail::Promise<T>::get_return_object() noexcept {
    return Task<T>(std::coroutine_handle<Promise>::from_promise(*this));
}
inline Task<void> detail::Promise<void>::get_return_object() noexcept {
    return Task<void>(std::coroutine_handle<Promise>::from_promise(*this));
}

}  // namespace qv::net
