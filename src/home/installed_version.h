// Whether the installer put this copy here, and which version it is.
#pragma once

#include <string>
#include <string_view>

#include "base/result.h"
#include "platform/updater/installation.h"

namespace qv::home {

// Its version and its notes. Fails for a copy that was built or unpacked by hand.
Result<platform::PackageManifest> installed_package();

// The version for people: "2.0.0", or "(not installed: …)".
std::string installed_version_text();

// Whether this process is the start that follows an update. Noted once, at start-up.
bool restarted_after_update();
void note_restart_after_update();

// The version that this copy was built as, installed or not: "2.0.0".
std::string_view program_version();

// How the player names itself to web servers: "Quorvane/2.0.0-dev".
std::string user_agent();

}  // namespace qv::home
