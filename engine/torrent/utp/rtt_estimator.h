// The round-trip time, and the retransmission timeout that follows from it (RFC 6298, with the limits of
// BEP 29).
#pragma once

#include <algorithm>

#include "engine/torrent/utp/packet.h"

namespace qv::engine::utp {

class RttEstimator {
public:
    // Only from packets that were sent once (Karn's algorithm).
    void add_sample(Duration rtt) {
        variation_ = smoothed_ ? variation_ + (std::chrono::abs(*smoothed_ - rtt) - variation_) / 4 : rtt / 2;
        minimum_ = smoothed_ ? std::min(minimum_, rtt) : rtt;
        smoothed_ = smoothed_ ? *smoothed_ + (rtt - *smoothed_) / 8 : rtt;
    }

    Duration minimum() const { return minimum_; }

    // Doubles with each timeout in a row.
    Duration timeout(unsigned timeouts_in_a_row) const {
        const Duration base = smoothed_ ? std::max(*smoothed_ + 4 * variation_, min_timeout) : first_timeout;
        return std::min(base * (1 << std::min(timeouts_in_a_row, max_doublings)), max_timeout);
    }

private:
    static constexpr Duration first_timeout = std::chrono::seconds(1);
    static constexpr Duration min_timeout = std::chrono::milliseconds(500);
    static constexpr Duration max_timeout = std::chrono::seconds(30);
    static constexpr unsigned max_doublings = 6;

    std::optional<Duration> smoothed_;
    Duration variation_{};
    Duration minimum_{};
};

}  // namespace qv::engine::utp
