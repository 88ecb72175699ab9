// Recognises rolling credits, light text on black, in pictures sampled backwards from the end. Pure
// functions.
#pragma once

#include <array>
#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "src/media/credits/subtitle_cues.h"
#include "src/media/intro/shared_intro.h"

namespace qv::media {

using LumaHistogram = std::array<std::size_t, 256>;

// Whether nearly all of a picture is dark, and most of it of one shade.
bool looks_like_credits(const LumaHistogram& histogram);

struct DarkSample {
    double time = 0;
    bool dark = false;
};

struct DarkRun {
    std::optional<TimeRange> credits;  // from the earliest dark sample to the latest
    bool final = false;                // earlier samples cannot change it
};

// The run of at least 15 s, with gaps of at most 8 s, that ends near the end. `samples` begin with the
// latest.
DarkRun find_dark_run(std::span<const DarkSample> samples, double duration);

// Where the credits begin once the dialogue over their beginning has ended. A lone line well inside them is
// not waited for. Nothing when too little of them is left.
std::optional<double> start_after_speech(TimeRange credits, std::span<const DarkSample> samples,
                                         std::vector<SubtitleCue> cues);

}  // namespace qv::media
