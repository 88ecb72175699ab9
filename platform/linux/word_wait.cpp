#include "platform/word_wait.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>

namespace qv::platform {

bool wait_while_equal(const std::atomic<std::uint32_t>& word, std::uint32_t value, Deadline deadline) {
    if (word.load(std::memory_order_acquire) != value) return true;
    timespec until{};
    if (!deadline.is_never()) {
        // Clock is the system's monotonic clock, and this form of the call takes a point in time.
        const auto at = deadline.at().time_since_epoch();
        const auto seconds = std::chrono::floor<std::chrono::seconds>(at);
        until = {.tv_sec = seconds.count(), .tv_nsec = std::chrono::nanoseconds(at - seconds).count()};
    }
    const long result = ::syscall(SYS_futex, &word, FUTEX_WAIT_BITSET_PRIVATE, value,
                                  deadline.is_never() ? nullptr : &until, nullptr, FUTEX_BITSET_MATCH_ANY);
    return result == 0 || errno != ETIMEDOUT;
}

void wake_one(const std::atomic<std::uint32_t>& word) {
    ::syscall(SYS_futex, &word, FUTEX_WAKE_PRIVATE, 1, nullptr, nullptr, 0);
}

}  // namespace qv::platform
