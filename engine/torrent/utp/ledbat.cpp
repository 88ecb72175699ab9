#include "engine/torrent/utp/ledbat.h"

#include <algorithm>

namespace qv::engine::utp {

namespace {

constexpr double max_increase_per_round_trip = 3000;  // bytes

// The base delay is forgotten after a few minutes, because routes change and clocks drift.
constexpr std::chrono::minutes base_delay_period{1};
constexpr std::size_t base_history = 3;

// The least of so many samples counts, which filters jitter out.
constexpr std::size_t current_filter = 4;

bool is_shorter(std::uint32_t delay, std::uint32_t other) {
    return static_cast<std::int32_t>(delay - other) < 0;
}

}  // namespace

void Ledbat::on_delay_sample(std::uint32_t delay, TimePoint now) {
    if (base_delays_.empty() || now - base_delays_.back().since >= base_delay_period) {
        base_delays_.push_back({now, delay});
        if (base_delays_.size() > base_history) base_delays_.pop_front();
    }
    base_delays_.back().delay = std::min(base_delays_.back().delay, delay, is_shorter);
    current_delays_.push_back(delay);
    if (current_delays_.size() > current_filter) current_delays_.pop_front();
}

std::chrono::microseconds Ledbat::queuing_delay() const {
    if (current_delays_.empty()) return {};
    const std::uint32_t base = std::ranges::min(base_delays_, is_shorter, &Minimum::delay).delay;
    const std::uint32_t current = std::ranges::min(current_delays_, is_shorter);
    return std::chrono::microseconds(is_shorter(current, base) ? 0 : current - base);
}

void Ledbat::on_acked(std::size_t bytes, bool window_limited) {
    const double off_target = 1 - std::chrono::duration<double>(queuing_delay()) / target_delay;
    // Slow start doubles the queue with each round trip, so it ends at half the target.
    if (off_target < 0.5) slow_start_threshold_ = std::min(slow_start_threshold_, window_);
    if (off_target > 0 && !window_limited) return;

    const auto acked = static_cast<double>(bytes);
    window_ +=
        window_ < slow_start_threshold_ ? acked : max_increase_per_round_trip * off_target * acked / window_;
    window_ = std::clamp<double>(window_, min_window, max_window);
}

void Ledbat::on_loss() { window_ = slow_start_threshold_ = std::max(window_ / 2, min_window); }

void Ledbat::on_timeout() {
    slow_start_threshold_ = std::max(window_ / 2, min_window);
    window_ = max_payload_size;
}

}  // namespace qv::engine::utp
