// The log lines of announcements, "[announce] …". They are written only while verbose logging is on.
#pragma once

#include <string_view>

#include "platform/log.h"

namespace qv::update {

inline void log_announce(std::string_view text) {
    if (platform::debug_log_enabled()) platform::log_line("[announce] {}", text);
}

}  // namespace qv::update
