// Whether the installer put this copy here, and which version it is.
#pragma once

#include <string>

#include "base/result.h"

namespace qv::home {

// An installed copy runs from the folder "current", with the updater "Update.exe" in the folder above. Every
// other copy was built or unpacked by hand and fails here.
Result<std::string> installed_version();

// The same for people: "2.0.0", or "(not installed: …)".
std::string installed_version_text();

}  // namespace qv::home
