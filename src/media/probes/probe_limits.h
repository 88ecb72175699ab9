// How long a question about a source may take.
#pragma once

#include <chrono>
#include <string_view>

#include "src/media/decode/read_guard.h"
#include "src/media/media_source.h"

namespace qv::media {

inline constexpr std::chrono::seconds remote_probe_timeout{60};

// A file has all the time that it needs. A server that falls silent would keep the caller's thread for good.
inline ReadLimits probe_limits(std::string_view source) {
    if (path_of_source(source)) return {};
    return {.deadline = remote_probe_timeout};
}

}  // namespace qv::media
