// Exponential back-off with jitter: how long to wait before the next attempt.
//
//     Backoff backoff({.first_delay = 1s, .factor = 2, .max_delay = 60s, .total_budget = 24h});
//     for (;;) {
//         auto result = co_await attempt();
//         const auto delay = backoff.next();
//         if (result || !delay) co_return result;
//         co_await sleep_for(*delay);
//     }
#pragma once

#include <optional>

#include "net/timer.h"

namespace qv::net {

struct BackoffPolicy {
    Clock::duration first_delay{};
    double factor = 2;
    Clock::duration max_delay{};                            // before jitter
    Clock::duration total_budget = Clock::duration::max();  // for the sum of all delays
};

class Backoff {
public:
    explicit Backoff(const BackoffPolicy& policy);

    // The base delay plus a random part of it, so from one to two times the base. The base grows by the
    // factor up to max_delay. Nothing, for good, once a delay does not fit into what is left of the budget.
    std::optional<Clock::duration> next();

    // Starts over, with the first delay and the whole budget.
    void reset() { *this = Backoff(policy_); }

private:
    BackoffPolicy policy_;
    Clock::duration base_;
    std::optional<Clock::duration> budget_;  // what is left; nothing when exhausted
};

}  // namespace qv::net
