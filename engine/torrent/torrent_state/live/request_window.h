// How many requests may be open with one peer: as many as it has answered in the last two seconds, and a few
// more.
//
// A peer answers in order, so whatever a reader needs after a seek waits behind the open requests. This keeps
// that wait near two seconds at any rate. The rate of a peer that has only just begun to send is
// extrapolated, so that the window opens within two round trips. It has no lock of its own; time is an
// argument.
#pragma once

#include <chrono>
#include <cstddef>
#include <deque>

#include "net/timer.h"

namespace qv::engine {

class RequestWindow {
public:
    static constexpr std::size_t min_size = 4;
    static constexpr std::size_t initial_size = 16;  // until the first block arrives
    static constexpr std::size_t max_size = 128;
    // Some clients answer only this often, all requests at once. A shorter time tells nothing about a rate.
    static constexpr std::chrono::milliseconds burst_period{500};
    // Well above a round trip and a burst period.
    static constexpr std::chrono::seconds queue_time{2};

    // The peer's own limit ("reqq", BEP 10). It holds even below `min_size`.
    void set_limit(std::size_t requests);
    std::size_t limit() const { return limit_; }

    void on_block_received(net::Clock::time_point now);
    std::size_t size(net::Clock::time_point now) const;

private:
    std::size_t limit_ = max_size;
    std::deque<net::Clock::time_point> arrivals_;  // of the latest blocks, the oldest first
    net::Clock::time_point sending_since_;         // the first arrival after a silence of `queue_time`
};

}  // namespace qv::engine
