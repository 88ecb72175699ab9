#include "net/timer.h"

#include "net/runtime_core.h"

namespace qv::net {

Clock::time_point now() {
    return detail::turn.runtime != nullptr ? detail::turn.runtime->now() : Clock::now();
}

bool Sleep::await_suspend(std::coroutine_handle<> coroutine) {
    if (until_ <= now()) return waiter_.yield_if_out_of_budget(coroutine);
    detail::current_runtime().add_timer(*this, coroutine);
    return true;
}

void Sleep::cancel() { detail::Runtime::of(waiter_).remove_timer(*this); }

void Interval::advance() {
    // Punctual ticks keep their rhythm. Five milliseconds are what a busy machine takes now and then.
    const auto time = now();
    next_ = (time - next_ > std::chrono::milliseconds(5) ? time : next_) + period_;
}

}  // namespace qv::net
