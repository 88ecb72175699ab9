#include "platform/trash.h"

#include "platform/linux/gio.h"
#include "platform/paths.h"

namespace qv::platform {

Result<> move_to_trash(const std::filesystem::path& file) {
    QV_TRY(check_path(file));
    const Gio<GFile> object(::g_file_new_for_path(file.c_str()));
    GError* problem = nullptr;
    if (::g_file_trash(object.get(), nullptr, &problem) == 0) return fail(error_from(problem));
    return {};
}

}  // namespace qv::platform
