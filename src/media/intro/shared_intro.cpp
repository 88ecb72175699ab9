#include "src/media/intro/shared_intro.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "platform/threads.h"
#include "src/media/intro/audio_fingerprint.h"
#include "src/media/private_media.h"

namespace qv::media {
namespace {

// In seconds.
constexpr double length_tolerance = 2;
constexpr double max_gap = 30;
constexpr double min_length = 20;
constexpr double max_length = 240;
// Credits that end no more than this before the episode does run on to its end.
constexpr double max_gap_after_credits = 45;

// Null when the window has none.
Result<SharedFingerprint> open_and_fingerprint_media(FingerprintCache& cache, const FingerprintSource& source,
                                                     SoundWindow window, CacheGeneration began) {
    QV_TRY(const auto reading, source.begin_reading(window));
    const FingerprintKey key = reading->key();
    const bool began_private = is_private_media(source_of_key_text(key.text));
    if (auto cached = cache.find(key, window)) return cached;

    QV_TRY(auto input, reading->open());
    const CacheJob job{began, identify_film(source_of_key_text(key.text))};
    // While this waited for its turn, another search may have done the work.
    if (auto cached = cache.find(key, window)) return cached;
    QV_TRY(auto computed, compute_audio_fingerprint(input, window));
    if (!computed || !reading->was_complete()) return nullptr;
    const auto fingerprint = std::make_shared<const AudioFingerprint>(*std::move(computed));
    if (!began_private) reading->keep([&] { cache.write_file(key, window, *fingerprint, job); });
    cache.keep_in_memory(key, window, fingerprint);
    return fingerprint;
}

TimeRange range_of(const MatchedSegment& segment, double start) {
    const float offset = static_cast<float>(segment.offset) * fingerprint_item_seconds;
    const float length = static_cast<float>(segment.length) * fingerprint_item_seconds;
    return {offset + start, (length + offset) + start};
}

}  // namespace

Json serialize_time_range(const std::optional<TimeRange>& range) {
    if (!range) return nullptr;
    return JsonObject{{"start", range->start}, {"end", range->end}};
}

std::optional<TimeRange> choose_shared_range(std::span<const MatchedSegment> segments, double start) {
    std::vector<TimeRange> ranges;
    TimeRange longest;
    for (const MatchedSegment& segment : segments) {
        const TimeRange& range = ranges.emplace_back(range_of(segment, start));
        if (range.length() >= longest.length()) longest = range;
    }
    std::erase_if(
        ranges, [&](const TimeRange& range) { return longest.length() - range.length() > length_tolerance; });
    const auto at = std::ranges::find(ranges, longest);
    if (at == ranges.end()) return std::nullopt;

    TimeRange shared = longest;
    for (auto earlier = std::make_reverse_iterator(at); earlier != ranges.rend(); ++earlier) {
        if (shared.start - earlier->end > max_gap) break;
        shared.start = earlier->start;
    }
    for (auto later = at + 1; later != ranges.end() && later->start - shared.end <= max_gap; ++later) {
        shared.end = later->end;
    }
    if (shared.length() < min_length || shared.length() > max_length) return std::nullopt;
    return shared;
}

Result<std::optional<SharedSegment>> find_shared_intro(FingerprintCache& cache,
                                                       const FingerprintSource& episode,
                                                       const FingerprintSource& neighbour, SoundWindow window,
                                                       CacheGeneration began) {
    if (episode.identity == neighbour.identity) return std::nullopt;
    const platform::BackgroundMode background;
    QV_TRY(const auto a, open_and_fingerprint_media(cache, episode, window, began));
    QV_TRY(const auto b, open_and_fingerprint_media(cache, neighbour, window, began));
    if (!a || !b) return std::nullopt;
    const auto range = choose_shared_range(match_fingerprints(a->items, b->items), a->start);
    if (!range) return std::nullopt;
    return SharedSegment{*range, a->start + static_cast<double>(a->items.size()) * fingerprint_item_seconds};
}

Result<std::optional<TimeRange>> find_skip_range(FingerprintCache& cache, const FingerprintSource& episode,
                                                 std::span<const FingerprintSource> neighbours,
                                                 SoundWindow window, CacheGeneration began) {
    for (const FingerprintSource& neighbour : neighbours) {
        const auto shared = find_shared_intro(cache, episode, neighbour, window, began);
        if (!shared && window == SoundWindow::opening) return fail(shared.error());
        if (!shared || !*shared) continue;
        auto [range, window_end] = **shared;
        if (window == SoundWindow::ending && window_end - range.end <= max_gap_after_credits)
            range.end = window_end;
        return range;
    }
    return std::nullopt;
}

}  // namespace qv::media
