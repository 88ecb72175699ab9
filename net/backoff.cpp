#include "net/backoff.h"

#include <algorithm>

#include "platform/random.h"

namespace qv::net {

namespace {

Clock::duration scaled(Clock::duration span, double factor) {
    return std::chrono::duration_cast<Clock::duration>(span * factor);
}

}  // namespace

Backoff::Backoff(const BackoffPolicy& policy)
    : policy_(policy), base_(std::min(policy.first_delay, policy.max_delay)), budget_(policy.total_budget) {}

std::optional<Clock::duration> Backoff::next() {
    const Clock::duration delay = base_ + scaled(base_, platform::random_fraction());
    if (!budget_ || delay > *budget_) {
        budget_.reset();
        return std::nullopt;
    }
    *budget_ -= delay;
    base_ = std::min(scaled(base_, policy_.factor), policy_.max_delay);
    return delay;
}

}  // namespace qv::net
