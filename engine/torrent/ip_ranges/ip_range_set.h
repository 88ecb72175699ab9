// Sets of IP address ranges, and the filter that a session makes of its block list and allow list.
// Neither changes once it is built, so any thread may query them without a lock.
#pragma once

#include <cstddef>
#include <optional>
#include <vector>

#include "base/address.h"

namespace qv::engine {

// Addresses of one family from `first` to `last`, both included. Empty when `first` lies after `last`.
struct IpRange {
    IpAddress first;
    IpAddress last;
    bool operator==(const IpRange&) const = default;
};

class IpRangeSet {
public:
    IpRangeSet() = default;
    explicit IpRangeSet(std::vector<IpRange> ranges);

    // A binary search. An address is looked up in its own family only (::ffff:a.b.c.d is an IPv6 address
    // here), and the highest address of a family is in no set.
    bool contains_address(const IpAddress& address) const;

    // How many ranges it was built from, overlapping and empty ones included.
    std::size_t size() const { return size_; }

private:
    std::vector<IpRange> merged_;  // sorted and disjoint
    std::size_t size_ = 0;
};

// Which peers a session may talk to, in either direction.
struct PeerFilter {
    enum class Verdict { allowed, in_blocklist, not_in_allowlist };

    IpRangeSet blocklist;
    std::optional<IpRangeSet> allowlist;  // none: everybody who is not blocked

    // An IPv4-mapped address counts as the IPv4 address that it stands for.
    Verdict check(const IpAddress& address) const;
};

}  // namespace qv::engine
