#include "engine/torrent/torrent_state/live/request_window.h"

#include <algorithm>

namespace qv::engine {

void RequestWindow::set_limit(std::size_t requests) { limit_ = std::min(requests, max_size); }

void RequestWindow::on_block_received(net::Clock::time_point now) {
    if (arrivals_.empty() || now - arrivals_.back() >= queue_time) sending_since_ = now;
    if (arrivals_.size() == max_size) arrivals_.pop_front();
    arrivals_.push_back(now);
}

std::size_t RequestWindow::size(net::Clock::time_point now) const {
    if (arrivals_.empty()) return std::min(limit_, initial_size);
    const auto recent = arrivals_.end() - std::ranges::upper_bound(arrivals_, now - queue_time);
    const auto observed = std::clamp<net::Clock::duration>(now - sending_since_, burst_period, queue_time);
    return std::min(limit_, min_size + static_cast<std::size_t>(recent * queue_time / observed));
}

}  // namespace qv::engine
