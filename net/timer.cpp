#include "net/timer.h"

#include "net/runtime_core.h"

namespace qv::net {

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

}  // namespace qv::net
