// A mutex that threads get in the order in which they asked (a ticket lock).
//
// std::mutex goes to whoever is quickest, so threads that take it over and over can keep another waiting for
// ever. This one is slower: use it where it is held for long, and somebody else decides how often.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <set>

#include "platform/clock.h"

namespace qv::platform {

class FairMutex {
public:
    void lock() {
        std::unique_lock guard(mutex_);
        const std::uint64_t ticket = next_ticket_++;
        advanced_.wait(guard, [&] { return now_serving_ == ticket; });
    }

    // False when the time is up.
    bool try_lock_until(Clock::time_point time) {
        std::unique_lock guard(mutex_);
        const std::uint64_t ticket = next_ticket_++;
        if (advanced_.wait_until(guard, time, [&] { return now_serving_ == ticket; })) return true;
        given_up_.insert(ticket);
        return false;
    }

    void unlock() {
        const std::scoped_lock guard(mutex_);
        do ++now_serving_;
        while (given_up_.erase(now_serving_) > 0);
        advanced_.notify_all();
    }

    // The holder and those who wait.
    std::uint64_t queue_length() const {
        const std::scoped_lock guard(mutex_);
        return next_ticket_ - now_serving_ - given_up_.size();
    }

private:
    mutable std::mutex mutex_;
    std::condition_variable advanced_;
    std::uint64_t next_ticket_ = 0;
    std::uint64_t now_serving_ = 0;
    std::set<std::uint64_t> given_up_;  // tickets that are still to come
};

}  // namespace qv::platform
