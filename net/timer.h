// Waiting for time to pass.
//
//     co_await sleep_for(500ms);
//
//     Interval ticks(1s);
//     for (;;) {
//         co_await ticks.tick();
//         …
//     }
//
// Time is what now() says. In a TestRuntime that is a clock of its own which jumps ahead whenever every
// task waits, so code that measures time asks net::now() and not a clock of the system.
#pragma once

#include <chrono>
#include <coroutine>
#include <cstddef>

#include "net/waiter.h"

namespace qv::net {

using Clock = std::chrono::steady_clock;

Clock::time_point now();

// The time so far from now; time_point::max() when the clock cannot hold it.
template <class Rep, class Period>
Clock::time_point time_after(std::chrono::duration<Rep, Period> span) {
    if (std::chrono::duration<double>(span).count() > 3e9) return Clock::time_point::max();
    return now() + std::chrono::ceil<Clock::duration>(span);
}

// A sleep whose time has passed is ready at once, so in a race it has the same chance as any ready branch.
class Sleep {
public:
    explicit Sleep(Clock::time_point until) : until_(until) {}
    Sleep(Sleep&&) = default;
    ~Sleep() { withdraw(); }

    bool await_ready() const noexcept { return false; }
    bool await_suspend(std::coroutine_handle<> coroutine);
    void await_resume() const noexcept {}

    // For combinators: the sleep resumes nobody any more, even if its timer has fired already.
    void withdraw() {
        if (waiter_.is_waiting()) cancel();
    }

private:
    friend class detail::Runtime;
    void cancel();

    Clock::time_point until_;
    std::size_t position_ = 0;  // in the runtime's timer heap, guarded by its lock
    Waiter waiter_;
};

inline Sleep sleep_until(Clock::time_point time) { return Sleep(time); }
template <class Rep, class Period>
Sleep sleep_for(std::chrono::duration<Rep, Period> span) {
    return Sleep(time_after(span));
}

// Lets everybody else who is ready go first. For loops that work long without waiting.
class Yield {
public:
    Yield() {}
    bool await_ready() const noexcept { return false; }
    void await_suspend(std::coroutine_handle<> coroutine) { waiter_.yield(coroutine); }
    void await_resume() const noexcept {}

private:
    Waiter waiter_;
};
inline Yield yield_now() { return Yield(); }

// Ticks at once and then once each period. Late ticks are not made up: the next one comes a full period
// after the late one. A tick that lost a race is not used up.
class Interval {
public:
    explicit Interval(Clock::duration period) : period_(period), next_(now()) {}

    class Tick : public Sleep {
    public:
        explicit Tick(Interval& interval) : Sleep(interval.next_), interval_(interval) {}
        void await_resume() const { interval_.advance(); }

    private:
        Interval& interval_;
    };
    Tick tick() { return Tick(*this); }

private:
    void advance();

    Clock::duration period_;
    Clock::time_point next_;
};

}  // namespace qv::net
