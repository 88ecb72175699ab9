#include <gmock/gmock.h>

#include <set>

#include "net/backoff.h"
#include "net/rate_limit.h"
#include "net/runtime.h"
#include "net/test_runtime.h"
#include "tests/support/results.h"

namespace qv::net {
namespace {

using namespace std::chrono_literals;

template <class Awaitable>
Clock::duration time_taken(Awaitable operation) {
    const auto begin = now();
    static_cast<void>(block_on(std::move(operation)));  // only the time is of interest
    return now() - begin;
}

TEST(ByteRateLimiter, AdmitsABurstAndThenTheRate) {
    TestRuntime runtime;
    const ByteRateLimiter limiter(1000);
    EXPECT_EQ(time_taken(limiter.acquire(1000)), 0s);
    EXPECT_EQ(time_taken(limiter.acquire(250)), 250ms);
    EXPECT_EQ(time_taken(join(limiter.acquire(500), limiter.acquire(500))), 1s);

    // A wait that is given up has consumed nothing, and idle time saves up no more than one burst.
    EXPECT_FALSE(block_on(with_timeout(100ms, limiter.acquire(1000))));
    EXPECT_EQ(time_taken(limiter.acquire(100)), 0s);
    block_on(sleep_for(1h));
    EXPECT_EQ(time_taken(join(limiter.acquire(1000), limiter.acquire(1000))), 1s);

    EXPECT_EQ(test::failure_of(block_on(limiter.acquire(1001))),
              "rate limiting: insufficient capacity: at most 1000 bytes at once");
}

TEST(ByteRateLimiter, IsExactAtRatesAboveAByteANanosecond) {
    TestRuntime runtime;
    const ByteRateLimiter limiter(4'000'000'000);
    EXPECT_EQ(time_taken(limiter.acquire(4'000'000'000)), 0s);
    EXPECT_EQ(time_taken(limiter.acquire(1'000'000'000)), 250ms);
}

TEST(ByteRateLimiter, CanBeReplacedWhileTasksWait) {
    TestRuntime runtime;
    ByteRateLimiter limiter;
    EXPECT_EQ(time_taken(limiter.acquire(1'000'000)), 0s);
    limiter.set_limit(10);
    EXPECT_EQ(time_taken(limiter.acquire(10)), 0s);
    const auto waiting = spawn(limiter.acquire(10));
    limiter.set_limit(0);
    EXPECT_EQ(limiter.limit(), std::nullopt);
    EXPECT_EQ(time_taken(limiter.acquire(1'000'000)), 0s);
    EXPECT_EQ(time_taken(waiting.ended()), 1s);
}

Task<> take_tokens(TokenBucket bucket, int count) {
    for (int i = 0; i < count; ++i) co_await bucket.acquire();
}

TEST(TokenBucket, StartsFullAndRefillsInStepsUpToItsCapacity) {
    TestRuntime runtime;
    const TokenBucket bucket(10, 2, 100ms);
    EXPECT_EQ(time_taken(take_tokens(bucket, 10)), 0s);
    EXPECT_FALSE(block_on(with_timeout(50ms, bucket.acquire())));
    EXPECT_EQ(time_taken(join(take_tokens(bucket, 3), take_tokens(bucket, 3))), 250ms);
    block_on(sleep_for(1h));
    EXPECT_EQ(time_taken(take_tokens(bucket, 11)), 100ms);
}

TEST(Backoff, GrowsToItsCapAndEndsWithItsBudget) {
    Backoff backoff({.first_delay = 10s, .factor = 6, .max_delay = 1h, .total_budget = 24h});
    const std::array<Clock::duration, 5> bases{10s, 60s, 360s, 2160s, 1h};
    std::set<Clock::duration> totals;
    for (int round = 0; round < 20; ++round, backoff.reset()) {
        Clock::duration total{};
        for (std::size_t i = 0; const auto delay = backoff.next(); ++i) {
            const auto base = bases[std::min(i, bases.size() - 1)];
            ASSERT_GE(*delay, base);
            ASSERT_LT(*delay, 2 * base);
            total += *delay;
        }
        EXPECT_GT(total, 22h);
        EXPECT_LE(total, 24h);
        EXPECT_FALSE(backoff.next()) << "a shorter delay must not revive it";
        totals.insert(total);
    }
    EXPECT_GT(totals.size(), 1u) << "no jitter";
}

}  // namespace
}  // namespace qv::net
