#include "src/windows/pace/size_pacer.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

#include "base/numbers.h"

namespace qv::windows {

namespace {

using namespace std::chrono_literals;

constexpr std::size_t min_samples = 8;
constexpr auto max_cost = 120ms;  // what takes longer was held up by something else
constexpr auto rising_margin = 0.3ms;
constexpr auto falling_margin = 1ms;

}  // namespace

std::uint32_t SizePacer::wanted_slot(Duration period) const {
    auto costs = costs_;
    const std::span sorted(costs.data(), std::min(count_, costs.size()));
    std::ranges::sort(sorted);
    const auto slot_for = [&](double quantile, Duration margin) {
        const auto index = round_to_integer<std::size_t>(static_cast<double>(sorted.size() - 1) * quantile);
        return std::max(to_integer<std::uint32_t>(std::ceil((sorted[index] + margin) / period)), 1U);
    };
    if (slot_ == 0) return slot_for(0.9, rising_margin);
    const std::uint32_t usual = slot_for(0.75, rising_margin);
    return usual >= slot_ ? usual : std::min(slot_for(0.9, falling_margin), slot_);
}

std::optional<SizePacer::Duration> SizePacer::probe_composition_timing(Duration cost, Duration period) {
    if (std::exchange(first_step_, false) || cost >= max_cost) return std::nullopt;
    costs_[count_++ % costs_.size()] = std::max(cost, Duration());
    if (count_ >= min_samples) {
        const std::uint32_t wanted = wanted_slot(period);
        if (slot_ != 0 && wanted > slot_) raised_ = true;
        if (wanted > slot_ || !raised_) slot_ = wanted;
    }
    return slot_ == 0 ? Duration() : (slot_ - 0.5) * period;
}

}  // namespace qv::windows
