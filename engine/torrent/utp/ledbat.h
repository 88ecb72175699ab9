// LEDBAT congestion control (RFC 6817, with the constants of BEP 29): fills the link, but yields as soon as
// its packets queue up for 100 ms, so that the rest of the household's traffic stays responsive.
#pragma once

#include <deque>

#include "engine/torrent/utp/packet.h"

namespace qv::engine::utp {

class Ledbat {
public:
    static constexpr std::chrono::microseconds target_delay{100'000};
    static constexpr std::size_t max_window = std::size_t{1} << 20;

    // The bytes that may be in flight.
    std::size_t window() const { return static_cast<std::size_t>(window_); }

    // A one-way delay of our packets in microseconds, as the peer measured it: with the unknown offset
    // between the two clocks, modulo 2^32.
    void on_delay_sample(std::uint32_t delay, TimePoint now);

    // The window grows only while it is what holds the sender back.
    void on_acked(std::size_t bytes, bool window_limited);
    // At most once for each round trip.
    void on_loss();
    void on_timeout();

private:
    static constexpr double min_window = 2 * max_payload_size;

    struct Minimum {
        TimePoint since;
        std::uint32_t delay = 0;
    };

    std::chrono::microseconds queuing_delay() const;

    double window_ = 2 * min_window;
    double slow_start_threshold_ = max_window;
    std::deque<Minimum> base_delays_;  // one for each of the last minutes
    std::deque<std::uint32_t> current_delays_;
};

}  // namespace qv::engine::utp
