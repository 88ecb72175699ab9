// The log target of everything in this folder.
#pragma once

#include "platform/log.h"

namespace qv::dht {

inline constexpr const char* log_target = "tavex::dht";

// Asked before a trace line whose values take work to format.
inline bool tracing() { return platform::log_enabled(platform::LogLevel::trace, log_target); }

}  // namespace qv::dht
