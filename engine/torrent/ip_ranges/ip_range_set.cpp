#include "engine/torrent/ip_ranges/ip_range_set.h"

#include <algorithm>
#include <iterator>

namespace qv::engine {
namespace {

bool is_highest_of_family(const IpAddress& address) {
    return std::ranges::all_of(address.bytes(), [](std::uint8_t byte) { return byte == 0xff; });
}

}  // namespace

// IPv4 addresses sort before IPv6 addresses, so one array serves both families.
IpRangeSet::IpRangeSet(std::vector<IpRange> ranges) : size_(ranges.size()) {
    std::ranges::sort(ranges, {}, &IpRange::first);
    for (const IpRange& range : ranges) {
        if (range.first > range.last) continue;
        if (!merged_.empty() && range.first <= merged_.back().last) {
            merged_.back().last = std::max(merged_.back().last, range.last);
        } else {
            merged_.push_back(range);
        }
    }
    merged_.shrink_to_fit();
}

bool IpRangeSet::contains_address(const IpAddress& address) const {
    const auto after = std::ranges::upper_bound(merged_, address, {}, &IpRange::first);
    return after != merged_.begin() && address <= std::prev(after)->last && !is_highest_of_family(address);
}

PeerFilter::Verdict PeerFilter::check(const IpAddress& address) const {
    const IpAddress plain = address.unmapped();
    if (blocklist.contains_address(plain)) return Verdict::in_blocklist;
    if (allowlist && !allowlist->contains_address(plain)) return Verdict::not_in_allowlist;
    return Verdict::allowed;
}

}  // namespace qv::engine
