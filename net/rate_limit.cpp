#include "net/rate_limit.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>

#include "base/assert.h"
#include "net/sync.h"

namespace qv::net {

using namespace std::chrono_literals;

// --- ByteRateLimiter ------------------------------------------------------------------------------

struct ByteRateLimiter::Gcra {
    Gcra(std::uint32_t rate, std::uint32_t min_burst)
        : bytes_per_second(rate), burst(std::max(rate, min_burst)) {}

    Clock::duration time_for(std::uint32_t bytes) const {
        return Clock::duration(1s) * bytes / bytes_per_second;
    }

    // Admits the bytes now, or returns the earliest time at which it may.
    std::optional<Clock::time_point> try_admit(std::uint32_t bytes) {
        const Clock::duration cost = time_for(bytes);
        const auto time = now();
        auto arrival = theoretical_arrival.load();
        do {
            if (const auto earliest = arrival + cost - time_for(burst); time < earliest) return earliest;
        } while (!theoretical_arrival.compare_exchange_weak(arrival, std::max(arrival, time) + cost));
        return std::nullopt;
    }

    const std::uint32_t bytes_per_second;
    const std::uint32_t burst;
    std::atomic<Clock::time_point> theoretical_arrival{};
};

ByteRateLimiter::ByteRateLimiter(std::optional<std::uint32_t> bytes_per_second, std::uint32_t min_burst)
    : min_burst_(min_burst) {
    set_limit(bytes_per_second);
}

void ByteRateLimiter::set_limit(std::optional<std::uint32_t> bytes_per_second) {
    const std::uint32_t rate = bytes_per_second.value_or(0);
    std::lock_guard lock(mutex_);
    gcra_ = rate > 0 ? std::make_shared<Gcra>(rate, min_burst_) : nullptr;
}

std::optional<std::uint32_t> ByteRateLimiter::limit() const {
    std::lock_guard lock(mutex_);
    return gcra_ ? std::optional(gcra_->bytes_per_second) : std::nullopt;
}

Task<Result<>> ByteRateLimiter::acquire(std::uint32_t bytes) const {
    std::lock_guard lock(mutex_);
    return admit(gcra_, bytes);
}

Task<Result<>> ByteRateLimiter::admit(std::shared_ptr<Gcra> gcra, std::uint32_t bytes) {
    if (!detail::spend_budget()) co_await yield_now();
    if (!gcra) co_return Result<>();
    if (bytes > gcra->burst) {
        const Error cause(fmt::format("at most {} bytes at once", gcra->burst), ErrorKind::too_large);
        co_return fail(cause.with_context("rate limiting: insufficient capacity"));
    }
    while (const auto earliest = gcra->try_admit(bytes)) co_await sleep_until(*earliest);
    co_return Result<>();
}

// --- TokenBucket ----------------------------------------------------------------------------------

struct TokenBucket::State {
    void add_due_tokens() {
        const auto periods = (now() - last_refill) / period;
        if (periods <= 0) return;
        last_refill += periods * period;
        const auto gained = std::min(static_cast<std::uint64_t>(periods), capacity) * refill;
        tokens = std::min(capacity, tokens + gained);
    }

    const std::uint64_t capacity;
    const std::uint64_t refill;
    const Clock::duration period;

    Mutex mutex{};  // held while waiting, which keeps the order; guards what follows
    std::uint64_t tokens;
    Clock::time_point last_refill = now();
};

TokenBucket::TokenBucket(std::uint32_t capacity, std::uint32_t refill, Clock::duration period,
                         std::optional<std::uint32_t> initial)
    : state_(std::make_shared<State>(State{
          .capacity = capacity, .refill = refill, .period = period, .tokens = initial.value_or(capacity)})) {
    QV_ASSERT(capacity > 0 && refill > 0 && period > 0s);
}

Task<> TokenBucket::take(std::shared_ptr<State> state) {
    const auto held = co_await state->mutex.lock();
    state->add_due_tokens();
    while (state->tokens == 0) {
        co_await sleep_until(state->last_refill + state->period);
        state->add_due_tokens();
    }
    --state->tokens;
}

}  // namespace qv::net
