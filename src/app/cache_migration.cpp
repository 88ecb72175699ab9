#include "src/app/cache_migration.h"

#include "platform/environment.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/paths.h"
#include "src/home/folders.h"

namespace qv::app {

void move_old_caches() {
    // Whoever chose the data folder has its caches inside it.
    if (platform::environment_bytes("QV_GUEST_DIR") || platform::environment_bytes("QVUI_DATA_DIR") ||
        home::portable_root()) {
        return;
    }
    const auto from = home::resolve_data_dir() / "cache";
    const auto to = home::resolve_cache_dir();
    if (platform::same_path(from, to)) return;

    for (const char* name : {"thumbs", "posters", "cast", "shaders"}) {
        if (!platform::is_folder(from / name, platform::Links::keep) || platform::path_exists(to / name))
            continue;
        if (!platform::create_folders(to)) continue;
        if (auto moved = platform::rename_path(from / name, to / name); !moved) {
            platform::log_line("[cache] {} stays in the data folder: {}", name, moved.error().message());
        }
    }
}

}  // namespace qv::app
