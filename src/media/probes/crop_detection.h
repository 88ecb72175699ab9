// Finds the black bars that a film is stored with.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "base/result.h"
#include "src/media/probes/probe_limits.h"

namespace qv::media {

// The picture inside the bars, in pixels of the decoded frame.
struct CropRect {
    std::int64_t x = 0, y = 0, width = 0, height = 0;
    bool operator==(const CropRect&) const = default;
};

// Measures the keyframes at the first 16 positions (in seconds), or at eight spread over the film when there
// are none. Nothing when bars are absent, uncertain or implausible. Blocks; any thread.
Result<std::optional<CropRect>> detect_crop(const std::string& source, std::span<const double> positions = {},
                                            const ProbeLimits& limits = {});

// "None", or "Some(Rect { x: 0, y: 140, w: 1920, h: 800 })".
std::string crop_text(const std::optional<CropRect>& crop);

}  // namespace qv::media
