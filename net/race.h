// Several operations side by side within one task.
//
//     auto first = co_await race(frames.receive(), commands.receive(), sleep_for(5s));
//     if (first.index() == 0) show(std::get<0>(first));
//
//     auto [head, cover] = co_await join(load_head(id), load_cover(id));
//
//     QV_CO_TRY(auto reply, co_await with_timeout(10s, read_reply(stream)));
//
// They take turns on one thread, so they share the task's data without a lock. None of them outlives the
// expression: whoever is still waiting when it ends is destroyed there. For any number of operations there
// is task_set.h.
#pragma once

#include <array>
#include <coroutine>
#include <cstddef>
#include <tuple>
#include <type_traits>
#include <utility>
#include <variant>

#include "base/result.h"
#include "net/task.h"
#include "net/timer.h"

namespace qv::net {

namespace detail {

template <class T>
Task<T> as_task(Task<T> task) {
    return task;
}
template <class Awaitable>
auto as_task(Awaitable awaitable) -> Task<decltype(awaitable.await_resume())> {
    co_return co_await std::move(awaitable);
}
template <class Awaitable>
using ResultOf = typename decltype(as_task(std::declval<Awaitable>()))::Value;

template <class T>
using Filled = std::conditional_t<std::is_void_v<T>, std::monostate, T>;

template <class T>
Filled<T> take(Task<T>& task) {
    if constexpr (std::is_void_v<T>) {
        task.coroutine().promise().take();
        return {};
    } else {
        return task.coroutine().promise().take();
    }
}

// A pseudo-random number below `count`.
std::size_t random_index(std::size_t count);

}  // namespace detail

template <class... T>
class Race {
public:
    // `first` is the index of the task that is started first.
    explicit Race(std::size_t first, Task<T>... tasks) : first_(first), tasks_(std::move(tasks)...) {}

    bool await_ready() const noexcept { return false; }
    bool await_suspend(std::coroutine_handle<> caller) {
        constexpr std::size_t count = sizeof...(T);
        const std::array<std::coroutine_handle<>, count> all = std::apply(
            [](auto&... task) { return std::array<std::coroutine_handle<>, count>{task.coroutine()...}; },
            tasks_);
        for (std::size_t i = 0; i < count; ++i) {
            const auto coroutine = all[(first_ + i) % count];
            coroutine.resume();
            if (coroutine.done()) return false;
        }
        std::apply([&](auto&... task) { ((task.coroutine().promise().caller = caller), ...); }, tasks_);
        return true;
    }
    std::variant<detail::Filled<T>...> await_resume() {
        auto tasks = std::move(tasks_);  // so that all of them end here, also when the winner has thrown
        return result(tasks, std::index_sequence_for<T...>());
    }

private:
    using Result = std::variant<detail::Filled<T>...>;
    template <std::size_t... i>
    static Result result(std::tuple<Task<T>...>& tasks, std::index_sequence<i...>) {
        std::optional<Result> result;
        ((!result && std::get<i>(tasks).coroutine().done()
              ? void(result.emplace(std::in_place_index<i>, detail::take(std::get<i>(tasks))))
              : void()),
         ...);
        return *std::move(result);
    }

    std::size_t first_;
    std::tuple<Task<T>...> tasks_;
};

template <class... T>
class Join {
public:
    explicit Join(Task<T>... tasks) : tasks_(std::move(tasks)...) {}

    bool await_ready() const noexcept { return false; }
    bool await_suspend(std::coroutine_handle<> caller) {
        running_ = sizeof...(T);
        return std::apply([&](auto&... task) { return (start(task.coroutine(), caller) && ...); }, tasks_) &&
               running_ > 0;
    }
    std::tuple<detail::Filled<T>...> await_resume() {
        auto tasks = std::move(tasks_);
        std::apply([](auto&... task) { (rethrow(task.coroutine().promise()), ...); }, tasks);
        return std::apply(
            [](auto&... task) { return std::tuple<detail::Filled<T>...>{detail::take(task)...}; }, tasks);
    }

private:
    // False when it has thrown: then the others need not start.
    template <class Promise>
    bool start(std::coroutine_handle<Promise> coroutine, std::coroutine_handle<> caller) {
        coroutine.resume();
        if (coroutine.done()) {
            --running_;
            return !coroutine.promise().exception;
        }
        coroutine.promise().caller = caller;
        coroutine.promise().others = &running_;
        return true;
    }
    static void rethrow(detail::PromiseBase& promise) {
        if (promise.exception) std::rethrow_exception(promise.exception);
    }

    std::tuple<Task<T>...> tasks_;
    unsigned running_ = 0;
};

template <class T>
class WithTimeout {
public:
    WithTimeout(Clock::time_point deadline, Task<T> task) : task_(std::move(task)), sleep_(deadline) {}

    bool await_ready() const noexcept { return false; }
    bool await_suspend(std::coroutine_handle<> caller) {
        const auto coroutine = task_.coroutine();
        coroutine.resume();
        if (coroutine.done()) return false;
        coroutine.promise().caller = caller;
        return sleep_.await_suspend(caller);
    }
    auto await_resume() {
        sleep_.withdraw();  // this object may outlive the wait
        Task<T> task = std::move(task_);
        using Outcome = AsResult<T>;
        if (!task.coroutine().done()) return Outcome(fail("timed out", ErrorKind::timed_out));
        if constexpr (std::is_void_v<T>) {
            task.coroutine().promise().take();
            return Outcome();
        } else {
            return Outcome(task.coroutine().promise().take());
        }
    }

private:
    Task<T> task_;
    Sleep sleep_;
};

// The result of whoever ends first, as a std::variant in the order of the arguments (std::monostate stands
// for void). When several are ready at once, chance decides.
//
// The losers are destroyed where they wait. A single receive, read, accept or acquire is cancel-safe: what
// was ready for it is still there. An operation of several steps is not: a read_exactly that loses has
// consumed part of its message, a write has sent part of its bytes. Run those in a task of their own, or
// give the stream up afterwards.
template <class... Awaitables>
auto race(Awaitables... operations) {
    return Race<detail::ResultOf<Awaitables>...>(detail::random_index(sizeof...(Awaitables)),
                                                 detail::as_task(std::move(operations))...);
}

// A biased race: of the operations that are ready when it begins, the earliest argument wins. If none is,
// the first to become ready wins. An argument that is always ready starves those behind it.
template <class... Awaitables>
auto race_in_order(Awaitables... operations) {
    return Race<detail::ResultOf<Awaitables>...>(0, detail::as_task(std::move(operations))...);
}

// All results, as a std::tuple in the order of the arguments. An exception of one ends the others at once
// and goes on to the caller; a failed Result does not: race them where the first failure should end all.
template <class... Awaitables>
auto join(Awaitables... operations) {
    return Join<detail::ResultOf<Awaitables>...>(detail::as_task(std::move(operations))...);
}

// The operation's result as a Result, or ErrorKind::timed_out when the time is up first; the operation is
// then destroyed, with the same consequences as for the loser of a race: a read_exactly that timed out has
// consumed part of its message. An operation's own Result is returned as it is.
template <class Awaitable>
auto with_deadline(Clock::time_point deadline, Awaitable operation) {
    return WithTimeout<detail::ResultOf<Awaitable>>(deadline, detail::as_task(std::move(operation)));
}
template <class Rep, class Period, class Awaitable>
auto with_timeout(std::chrono::duration<Rep, Period> span, Awaitable operation) {
    return with_deadline(time_after(span), std::move(operation));
}

}  // namespace qv::net
