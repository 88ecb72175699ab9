// The keyframes that a container lists in its index.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/result.h"
#include "src/media/decode/read_guard.h"

namespace qv::media {

struct KeyframeIndex {
    int stream = 0;
    std::vector<double> times;  // in seconds; none for a container without an index
};

// Of the best video stream. Neither probes the streams nor decodes. Blocks; any thread.
Result<KeyframeIndex> read_keyframe_index(const std::string& source, std::shared_ptr<ReadGuard> guard);

}  // namespace qv::media
