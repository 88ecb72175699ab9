// Looks at a film's keyframes from its end backwards, for as long as they may belong to its credits.
#pragma once

#include <vector>

#include "base/result.h"
#include "src/media/credits/dark_run.h"
#include "src/media/decode/media_input.h"

namespace qv::media {

// One sample every three seconds or more, the latest first, timed from the container's start. A failed read,
// or the input's guard, ends the scan with what there is. Blocks.
Result<std::vector<DarkSample>> scan_last_pictures(MediaInput& input);

}  // namespace qv::media
