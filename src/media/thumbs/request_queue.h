// Lets requests that run on different threads take effect in the order in which they were made, and lets the
// background job that one of them started give way to them. Any thread.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <set>

#include "platform/clock.h"

namespace qv::media {

class RequestQueue {
public:
    using Number = std::uint64_t;

    // A place in the queue, left when it is destroyed. It must not outlive the queue.
    class Ticket {
    public:
        Number number() const { return queue_.get_deleter().number; }
        // Blocks until all earlier tickets are gone. False when the time is up.
        bool wait_for_turn(platform::Clock::time_point until) const;

    private:
        friend RequestQueue;
        struct Leave {
            Number number;
            void operator()(RequestQueue* queue) const;
        };
        Ticket(RequestQueue& queue, Number number) : queue_(&queue, Leave{number}) {}

        std::unique_ptr<RequestQueue, Leave> queue_;
    };

    Ticket enqueue();
    // How many tickets there are.
    std::size_t length();

    // A job has the number of the ticket that started it. These end the jobs before a number, or those of all
    // tickets so far, also of the ones that still wait.
    void cancel_jobs_before(Number number);
    void cancel_all_jobs();

    bool is_cancelled(Number job);

    // For a job. Both return false, at once, when it has been cancelled.
    bool sleep(Number job, platform::Clock::duration pause);
    bool wait_until_empty(Number job, platform::Clock::duration timeout);

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    std::set<Number> waiting_;
    Number next_number_ = 0;
    Number first_live_job_ = 0;
};

}  // namespace qv::media
