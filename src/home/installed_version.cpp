#include "src/home/installed_version.h"

#include "src/home/folders.h"

namespace qv::home {

Result<std::string> installed_version() {
    if (!installation_root()) return fail("no updater above the program's folder", ErrorKind::not_found);
    return std::string(QV_VERSION);
}

std::string installed_version_text() {
    auto version = installed_version();
    return version ? *std::move(version) : "(not installed: " + version.error().message() + ")";
}

std::string_view program_version() { return QV_VERSION; }

std::string user_agent() { return "Quorvane/" QV_VERSION "-dev"; }

}  // namespace qv::home
