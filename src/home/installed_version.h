// Whether the installer put this copy here, and which version it is.
#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

namespace qv::home {

// Fails for a copy that was built or unpacked by hand.
Result<std::string> installed_version();

// The same for people: "2.0.0", or "(not installed: …)".
std::string installed_version_text();

// The version that this copy was built as, installed or not: "2.0.0".
std::string_view program_version();

// How the player names itself to web servers: "Quorvane/2.0.0-dev".
std::string user_agent();

}  // namespace qv::home
