#include "src/media/intro/segment_matcher.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <numeric>
#include <optional>

namespace qv::media {
namespace {

using Items = std::span<const std::uint32_t>;

constexpr int hash_bits = 12;
// Three box filters in a row approximate a Gaussian with a standard deviation of 8 items.
constexpr std::array<std::ptrdiff_t, 3> box_widths{15, 15, 17};
constexpr double min_edge_gradient = 0.15;  // bits per item
constexpr double max_differing_bits = 10;   // of 32; unrelated sound has about 16
constexpr double max_joined_difference = 0.7;

// The position in `a` minus the position in `b` at which most hashes are equal.
std::optional<std::ptrdiff_t> best_alignment(Items a, Items b) {
    const auto hash = [](std::uint32_t item) { return item >> (32 - hash_bits); };
    std::vector<std::vector<std::size_t>> positions_in_b(1 << hash_bits);
    for (std::size_t j = 0; j < b.size(); ++j) positions_in_b[hash(b[j])].push_back(j);
    std::vector<std::uint32_t> votes(a.size() + b.size() + 1);
    for (std::size_t i = 0; i < a.size(); ++i) {
        for (const std::size_t j : positions_in_b[hash(a[i])]) ++votes[i + b.size() - j];
    }
    const auto peak = std::ranges::max_element(votes);
    if (*peak <= 1) return std::nullopt;
    return (peak - votes.begin()) - std::ssize(b);
}

// The signal is mirrored at its ends.
std::vector<double> box_filter(const std::vector<double>& signal, std::ptrdiff_t width) {
    const std::ptrdiff_t size = std::ssize(signal);
    std::vector<double> filtered(signal.size());
    for (std::ptrdiff_t centre = 0; double& mean : filtered) {
        for (std::ptrdiff_t at = centre - width / 2; at <= centre + width / 2; ++at) {
            const std::ptrdiff_t mirrored = at < 0 ? -at - 1 : std::min(at, 2 * size - 1 - at);
            mean += signal[static_cast<std::size_t>(std::clamp<std::ptrdiff_t>(mirrored, 0, size - 1))];
        }
        mean /= static_cast<double>(width);
        ++centre;
    }
    return filtered;
}

// Where each piece ends: at the peaks of the smoothed signal's slope, and at its end.
std::vector<std::size_t> piece_ends(std::vector<double> signal) {
    for (const std::ptrdiff_t width : box_widths) signal = box_filter(signal, width);
    const auto slope = [&](std::size_t i) { return std::abs(signal[i + 1] - signal[i - 1]) / 2; };
    std::vector<std::size_t> ends;
    for (std::size_t i = 2; i + 2 < signal.size(); ++i) {
        const bool is_peak =
            slope(i) > min_edge_gradient && slope(i) >= slope(i - 1) && slope(i) >= slope(i + 1);
        if (is_peak && (ends.empty() || ends.back() + 1 < i)) ends.push_back(i);
    }
    ends.push_back(signal.size());
    return ends;
}

}  // namespace

std::vector<MatchedSegment> match_fingerprints(Items a, Items b) {
    const auto alignment = best_alignment(a, b);
    if (!alignment) return {};
    const auto skipped = static_cast<std::size_t>(std::max<std::ptrdiff_t>(*alignment, 0));
    a = a.subspan(skipped);
    b = b.subspan(static_cast<std::size_t>(std::max<std::ptrdiff_t>(-*alignment, 0)));
    std::vector<double> differing(std::min(a.size(), b.size()));
    for (std::size_t i = 0; i < differing.size(); ++i) differing[i] = std::popcount(a[i] ^ b[i]);
    const auto mean_of = [&](std::size_t begin, std::size_t end) {
        return std::accumulate(differing.data() + begin, differing.data() + end, 0.0) /
               static_cast<double>(end - begin);
    };

    std::vector<MatchedSegment> segments;
    std::size_t begin = 0;
    for (const std::size_t end : piece_ends(differing)) {
        if (const double mean = mean_of(begin, end); mean < max_differing_bits) {
            MatchedSegment* last = segments.empty() ? nullptr : &segments.back();
            if (last && last->offset + last->length == skipped + begin &&
                std::abs(mean_of(begin - last->length, begin) - mean) < max_joined_difference) {
                last->length += end - begin;
            } else {
                segments.push_back({skipped + begin, end - begin});
            }
        }
        begin = end;
    }
    return segments;
}

}  // namespace qv::media
