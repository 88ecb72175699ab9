// A mutex that threads get in the order in which they asked (a ticket lock).
//
// std::mutex goes to whoever is quickest, so threads that take it over and over can keep another waiting for
// ever. This one is slower: use it where it is held for long, and somebody else decides how often.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace qv::platform {

class FairMutex {
public:
    void lock() {
        std::unique_lock guard(mutex_);
        const std::uint64_t ticket = next_ticket_++;
        advanced_.wait(guard, [&] { return now_serving_ == ticket; });
    }

    void unlock() {
        const std::scoped_lock guard(mutex_);
        ++now_serving_;
        advanced_.notify_all();
    }

    // The holder and those who wait.
    std::uint64_t queue_length() const {
        const std::scoped_lock guard(mutex_);
        return next_ticket_ - now_serving_;
    }

private:
    mutable std::mutex mutex_;
    std::condition_variable advanced_;
    std::uint64_t next_ticket_ = 0;
    std::uint64_t now_serving_ = 0;
};

}  // namespace qv::platform
