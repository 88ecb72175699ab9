// Whether the installer put this copy here, and which version it is.
#pragma once

#include <string>

#include "base/result.h"

namespace qv::home {

// Fails for a copy that was built or unpacked by hand.
Result<std::string> installed_version();

// The same for people: "2.0.0", or "(not installed: …)".
std::string installed_version_text();

}  // namespace qv::home
