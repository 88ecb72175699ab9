#include "src/home/installed_version.h"

#include <atomic>

namespace qv::home {

namespace {
std::atomic<bool> restarted = false;
}

Result<platform::PackageManifest> installed_package() {
    QV_TRY(const auto copy, platform::Installation::own());
    return copy.manifest();
}

std::string installed_version_text() {
    const auto package = installed_package();
    return package ? package->version : "(not installed: " + package.error().message() + ")";
}

bool restarted_after_update() { return restarted; }

void note_restart_after_update() { restarted = true; }

std::string_view program_version() { return QV_VERSION; }

std::string user_agent() { return "Quorvane/" QV_VERSION "-dev"; }

}  // namespace qv::home
