// The desktop's trash (freedesktop.org Trash), from which the viewer can take files back.
#pragma once

#include <filesystem>

#include "base/result.h"

namespace qv::platform {

// Moves a file, or a link itself, to the trash of its disk. Where there is none the file stays, and this
// fails in the system's words: nothing is ever deleted for good. Blocks its thread; any thread will do.
Result<> move_to_trash(const std::filesystem::path& file);

}  // namespace qv::platform
