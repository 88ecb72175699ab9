// Pacing: bytes per second, and operations per period.
//
//     ByteRateLimiter download;                        // no limit yet
//     download.set_limit(500'000);
//     QV_CO_TRY(co_await download.acquire(chunk.size()));
//
//     TokenBucket queries(250, 25, 100ms);
//     co_await queries.acquire();
//
// Any thread may use them, and many tasks at once. A wait that is given up has consumed nothing, and a wait
// may outlive its limiter. Time is net::now().
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>

#include "base/result.h"
#include "net/task.h"
#include "net/timer.h"

namespace qv::net {

// The generic cell rate algorithm (GCRA, ITU-T I.371) with a cell of one byte and a burst of one second.
class ByteRateLimiter {
public:
    // Nothing, or 0, is no limit. Under a low limit the burst is still `min_burst` bytes.
    explicit ByteRateLimiter(std::optional<std::uint32_t> bytes_per_second = std::nullopt,
                             std::uint32_t min_burst = 0);

    // Replaces the limit, starting with a full burst. Waits that have begun end under the old one.
    void set_limit(std::optional<std::uint32_t> bytes_per_second);
    std::optional<std::uint32_t> limit() const;

    // Waits until so many bytes are admitted. More than the burst never is: that fails at once with
    // "rate limiting: insufficient capacity: …", ErrorKind::too_large.
    Task<Result<>> acquire(std::uint32_t bytes) const;

private:
    struct Gcra;
    static Task<Result<>> admit(std::shared_ptr<Gcra> gcra, std::uint32_t bytes);

    const std::uint32_t min_burst_;
    mutable std::mutex mutex_;
    std::shared_ptr<Gcra> gcra_;  // null without a limit
};

// A token bucket that gains `refill` tokens each `period`, up to `capacity`; none of the three may be zero.
// It starts with `initial` tokens, or else full. Copies share the same tokens.
class TokenBucket {
public:
    TokenBucket(std::uint32_t capacity, std::uint32_t refill, Clock::duration period,
                std::optional<std::uint32_t> initial = std::nullopt);

    // Waits for one token: first come, first served.
    Task<> acquire() const { return take(state_); }

private:
    struct State;
    static Task<> take(std::shared_ptr<State> state);

    std::shared_ptr<State> state_;
};

}  // namespace qv::net
