// Finds the title sequence, or the ending, that two episodes of a series share, by their sound.
#pragma once

#include <optional>
#include <span>

#include "base/json.h"
#include "base/result.h"
#include "src/media/intro/fingerprint_cache.h"
#include "src/media/intro/fingerprint_source.h"
#include "src/media/intro/segment_matcher.h"

namespace qv::media {

// In seconds.
struct TimeRange {
    double start = 0;
    double end = 0;

    double length() const { return end - start; }
    bool operator==(const TimeRange&) const = default;
};

// {"start", "end"}, or null.
Json serialize_time_range(const std::optional<TimeRange>& range);

// On the timeline of the first episode. Both ends may come out up to 1.5 s early.
struct SharedSegment {
    TimeRange range;
    double window_end = 0;  // where the compared sound ends
};

// Nothing when the two are the same episode, one is shorter than 15 minutes, or they share no 20 to 240
// seconds. `began` is the cache generation from before the sources were chosen. Blocks for seconds, in
// background mode; any thread.
Result<std::optional<SharedSegment>> find_shared_intro(FingerprintCache& cache,
                                                       const FingerprintSource& episode,
                                                       const FingerprintSource& neighbour, SoundWindow window,
                                                       CacheGeneration began);

// What to skip: the first neighbour with which the episode shares a segment decides. For credits, a
// comparison that fails only counts as no match. Blocks like the above.
Result<std::optional<TimeRange>> find_skip_range(FingerprintCache& cache, const FingerprintSource& episode,
                                                 std::span<const FingerprintSource> neighbours,
                                                 SoundWindow window, CacheGeneration began);

// The last step of a comparison: the longest segment, joined with those of about its length that lie near it.
// `start` is the time of the fingerprint's first item.
std::optional<TimeRange> choose_shared_range(std::span<const MatchedSegment> segments, double start);

}  // namespace qv::media
