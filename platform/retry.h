// Trying again, and waiting for what nothing announces. Both block their thread; a task sleeps by
// net/backoff.h instead.
//
//     auto text = retry({.max_attempts = 10, .pause = 50ms}, [&] { return read_file(path); },
//                       [](const Error& error) { return error.kind() == ErrorKind::busy; });
#pragma once

#include <chrono>
#include <thread>

#include "platform/clock.h"

namespace qv::platform {

struct RetryPolicy {
    int max_attempts = 1;
    std::chrono::milliseconds pause{};  // after the first attempt
    int factor = 1;                     // by which each further pause is longer
};

// Repeats an operation that returns a Result while it fails with a transient error. Returns its last result.
template <class Operation, class IsTransient>
auto retry(RetryPolicy policy, const Operation& operation, const IsTransient& is_transient) {
    for (int attempt = 1;; ++attempt) {
        auto result = operation();
        if (result || attempt >= policy.max_attempts || !is_transient(result.error())) return result;
        std::this_thread::sleep_for(policy.pause);
        policy.pause *= policy.factor;
    }
}

// Whether the condition came to hold. It is tested at least once.
template <class Condition>
bool poll_until(Deadline deadline, std::chrono::milliseconds interval, const Condition& condition) {
    while (!condition()) {
        if (deadline.passed()) return false;
        std::this_thread::sleep_for(interval);
    }
    return true;
}

}  // namespace qv::platform
