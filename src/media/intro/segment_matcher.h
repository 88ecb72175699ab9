// Finds the stretches of sound that two fingerprints have in common.
//
// The two are aligned at the offset at which most items agree in their top bits. Along that alignment the
// count of differing bits is smoothed and cut where it changes steeply; pieces with few differing bits are
// the same sound.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace qv::media {

// In items of the first fingerprint.
struct MatchedSegment {
    std::size_t offset = 0;
    std::size_t length = 0;
    bool operator==(const MatchedSegment&) const = default;
};

// In ascending order. Takes time in proportion to a.size() × b.size() for sound that never changes.
std::vector<MatchedSegment> match_fingerprints(std::span<const std::uint32_t> a,
                                               std::span<const std::uint32_t> b);

}  // namespace qv::media
