// What the system's record of a file means to us.
#pragma once

#include <sys/stat.h>

#include "platform/files.h"

namespace qv::platform {

inline FileInfo file_info_from(const struct stat& status) {
    FileInfo info;
    info.kind = S_ISREG(status.st_mode)   ? FileKind::file
                : S_ISDIR(status.st_mode) ? FileKind::folder
                : S_ISLNK(status.st_mode) ? FileKind::link
                                          : FileKind::other;
    info.size = static_cast<std::uint64_t>(status.st_size);
    info.allocated = static_cast<std::uint64_t>(status.st_blocks) * 512;
    info.modified = std::chrono::system_clock::time_point(std::chrono::seconds(status.st_mtim.tv_sec) +
                                                          std::chrono::nanoseconds(status.st_mtim.tv_nsec));
    return info;
}

// The permissions that a new file gets; the user's umask takes away from them.
inline mode_t file_mode(Access access) {
    switch (access) {
        case Access::usual: return 0666;
        case Access::owner_only: return 0600;
        case Access::program: return 0777;
    }
    return 0600;
}

}  // namespace qv::platform
