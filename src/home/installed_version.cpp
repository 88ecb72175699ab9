#include "src/home/installed_version.h"

#include "platform/files.h"
#include "platform/program.h"

namespace qv::home {

Result<std::string> installed_version() {
    QV_TRY(const auto program, platform::program_path());
    const auto folder = program.parent_path();
    if (folder.filename() != "current" || !platform::path_exists(folder.parent_path() / "Update.exe")) {
        return fail("no updater above the program's folder", ErrorKind::not_found);
    }
    return std::string(QV_VERSION);
}

std::string installed_version_text() {
    auto version = installed_version();
    return version ? *std::move(version) : "(not installed: " + version.error().message() + ")";
}

}  // namespace qv::home
