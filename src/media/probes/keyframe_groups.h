// How the keyframes lie around a position, which decides what stepping back by a frame costs.
#pragma once

#include <optional>
#include <string>

#include "base/result.h"
#include "src/media/probes/probe_limits.h"

namespace qv::media {

// Seconds on mpv's clock.
struct KeyframeSpacing {
    double start = 0;                // the keyframe at or before the position, or the first
    std::optional<double> next;      // nothing in the last group of pictures
    std::optional<double> previous;  // nothing in the first
    double longest = 0;              // the length of this group or the one before it
};

// Reads packets and decodes nothing. Blocks; any thread.
Result<KeyframeSpacing> probe_frame_step(const std::string& source, double position,
                                         const ProbeLimits& limits = {});

}  // namespace qv::media
