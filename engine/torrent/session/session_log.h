// The log target of the session's own lines.
#pragma once

#include <string_view>

#include "platform/log.h"

namespace qv::engine {

inline constexpr std::string_view session_log_target = "tavex::session";

}  // namespace qv::engine
