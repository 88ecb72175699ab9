// What the logs hide of films that the viewer keeps private. src/home/logs/ finds the names in a log and
// masks them; which of them are private is decided here.
#pragma once

#include <string_view>

#include "platform/files.h"

namespace qv::commands {

// The rule for home::set_privacy_rule, which src/app/ hands over at the start. `source` is whatever a log may
// name a film by: a path or link, perhaps with further words behind it, a file with its place, its subtitles.
bool is_private_in_logs(std::string_view source, platform::Links links);

}  // namespace qv::commands
