#include "src/media/credits/dark_run.h"

#include <algorithm>
#include <limits>
#include <numeric>

namespace qv::media {
namespace {

constexpr std::size_t max_dark_luma = 39;
constexpr std::size_t uniform_luma_spread = 8;
constexpr double min_dark_share = 0.93;
constexpr double min_uniform_share = 0.85;

// In seconds.
constexpr double max_gap = 8;
constexpr double min_credits_length = 15;
constexpr double max_bright_tail = 45;
constexpr double late_group_span = 1;
constexpr double late_group_distance = 20;

double latest_end(std::span<const SubtitleCue> cues) {
    double end = -std::numeric_limits<double>::infinity();
    for (const SubtitleCue& cue : cues) end = std::max(end, cue.end);
    return end;
}

// Minus infinity when nobody speaks.
double end_of_speech(TimeRange credits, std::vector<SubtitleCue> cues) {
    // This drops every cue with a NaN too, so that the rest can be sorted.
    std::erase_if(
        cues, [&](const SubtitleCue& cue) { return !(cue.end > credits.start && cue.start < credits.end); });
    if (cues.empty()) return latest_end(cues);
    std::ranges::sort(cues, {}, &SubtitleCue::start);
    const double last_start = cues.back().start;
    const auto late_group =
        std::ranges::lower_bound(cues, last_start - late_group_span, {}, &SubtitleCue::start);
    const double earlier_end = latest_end({cues.begin(), late_group});
    const bool stands_alone = last_start - std::max(credits.start, earlier_end) >= late_group_distance;
    return stands_alone ? earlier_end : latest_end(cues);
}

}  // namespace

bool looks_like_credits(const LumaHistogram& histogram) {
    LumaHistogram up_to{};
    std::partial_sum(histogram.begin(), histogram.end(), up_to.begin());
    const std::size_t total = up_to.back();
    if (total == 0) return false;
    const auto share = [&](std::size_t low, std::size_t high) {
        return static_cast<double>(up_to[high] - up_to[low] + histogram[low]) / static_cast<double>(total);
    };
    const auto median =
        static_cast<std::size_t>(std::ranges::lower_bound(up_to, (total + 1) / 2) - up_to.begin());
    return share(0, max_dark_luma) >= min_dark_share &&
           share(median - std::min(median, uniform_luma_spread),
                 std::min(median + uniform_luma_spread, histogram.size() - 1)) >= min_uniform_share;
}

DarkRun find_dark_run(std::span<const DarkSample> samples, double duration) {
    std::optional<TimeRange> run;
    const auto is_long_enough = [&] { return run && run->length() >= min_credits_length; };
    for (const DarkSample& sample : samples) {
        if (sample.dark) {
            run = TimeRange{sample.time, run ? run->end : sample.time};
        } else if (!run || run->start - sample.time > max_gap) {
            if (is_long_enough()) return {run, true};
            if (duration - sample.time > max_bright_tail) return {std::nullopt, true};
            run.reset();
        }
    }
    return {is_long_enough() ? run : std::nullopt, false};
}

std::optional<double> start_after_speech(TimeRange credits, std::span<const DarkSample> samples,
                                         std::vector<SubtitleCue> cues) {
    const double silence = end_of_speech(credits, std::move(cues));
    if (credits.start >= silence) return credits.start;
    double start = std::numeric_limits<double>::infinity();
    for (const DarkSample& sample : samples) {
        if (sample.dark && sample.time >= silence) start = std::min(start, sample.time);
    }
    if (credits.end - start < min_credits_length) return std::nullopt;
    return start;
}

}  // namespace qv::media
