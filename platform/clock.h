// Time: how long to wait, how old something is, what the calendar says.
//
// Spans and points in time are those of std::chrono. Three clocks serve three questions:
//     Clock                        deadlines and measured times; stands still while the machine sleeps
//     AgeClock                     how old something is; goes on while the machine sleeps
//     std::chrono::system_clock    the calendar; may jump either way, and files carry its times
#pragma once

#include <chrono>
#include <cstdint>
#include <ratio>

namespace qv::platform {

using Clock = std::chrono::steady_clock;

// Its time in milliseconds, for lines in logs that are compared with each other.
inline double to_ms(Clock::time_point time) {
    return std::chrono::duration<double, std::milli>(time.time_since_epoch()).count();
}
inline double now_ms() { return to_ms(Clock::now()); }

// Whole milliseconds since 1970; 0 for a clock that was never set and stands before that.
inline std::int64_t unix_ms(std::chrono::system_clock::time_point time = std::chrono::system_clock::now()) {
    const auto count = std::chrono::floor<std::chrono::milliseconds>(time.time_since_epoch()).count();
    return count > 0 ? count : 0;
}

struct AgeClock {
    using duration = std::chrono::nanoseconds;
    using rep = duration::rep;
    using period = duration::period;
    using time_point = std::chrono::time_point<AgeClock>;
    static constexpr bool is_steady = true;
    static time_point now() noexcept;
};

// The steps in which some files and traces count:  floor<HundredNanoseconds>(system_clock::now())
using HundredNanoseconds = std::chrono::duration<std::int64_t, std::ratio<1, 10'000'000>>;

// The moment at which a wait ends. A span counts from now, so callers write what they mean:
//     FileLock::exclusive_before(file, 5s);
class Deadline {
public:
    template <class Rep, class Period>
    Deadline(std::chrono::duration<Rep, Period> from_now) : at_(after(from_now)) {}
    Deadline(Clock::time_point at) : at_(at) {}
    static Deadline never() { return Clock::time_point::max(); }

    bool is_never() const { return at_ == Clock::time_point::max(); }
    // True from the very instant on.
    bool passed() const { return !is_never() && Clock::now() >= at_; }
    // What is left, never below 0.
    Clock::duration remaining() const {
        if (is_never()) return Clock::duration::max();
        const auto now = Clock::now();
        return now < at_ ? at_ - now : Clock::duration::zero();
    }
    Clock::time_point at() const { return at_; }

private:
    // Spans that the clock cannot hold mean "never".
    template <class Rep, class Period>
    static Clock::time_point after(std::chrono::duration<Rep, Period> span) {
        const double seconds = std::chrono::duration<double>(span).count();
        if (seconds > 3e9) return Clock::time_point::max();
        if (seconds <= 0) return Clock::now();
        return Clock::now() + std::chrono::ceil<Clock::duration>(span);
    }

    Clock::time_point at_;
};

}  // namespace qv::platform
