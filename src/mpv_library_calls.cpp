// Keeps films in damaged or half an archive from ending the player: mpv closes an archive that it cannot read
// on in, and aborts when the film is sought in next. So it is told that the data ends there, and opens the
// archive anew for the next seek.
//
// libmpv asks for these functions by name, and the system looks in this program first, since
// src/CMakeLists.txt exports them.
#include <archive.h>

#include <set>

#include "platform/library.h"
#include "platform/locked.h"
#include "src/windows/mpv/lib_mpv.h"

namespace {

using namespace qv;

// The function that libmpv would call otherwise.
template <class Function>
Function* find_own(Function* /*replacement*/, const char* name) {
    return platform::Library::load(windows::libmpv_path()).value().function<Function>(name).value();
}

// Those behind a fatal error: nothing but closing them is safe.
platform::Locked<std::set<archive*>>& broken_archives() {
    static auto& archives = *new platform::Locked<std::set<archive*>>;
    return archives;
}

bool is_broken(archive* opened) {
    return broken_archives().with([&](const auto& broken) { return broken.contains(opened); });
}

}  // namespace

extern "C" {

la_ssize_t archive_read_data(archive* opened, void* buffer, std::size_t size) {
    static const auto read = find_own(&::archive_read_data, "archive_read_data");
    if (is_broken(opened)) return 0;
    const la_ssize_t count = read(opened, buffer, size);
    if (count != ARCHIVE_FATAL) return count;
    broken_archives().with([&](auto& broken) { broken.insert(opened); });
    return ARCHIVE_FAILED;
}

la_int64_t archive_seek_data(archive* opened, la_int64_t offset, int origin) {
    static const auto seek = find_own(&::archive_seek_data, "archive_seek_data");
    return is_broken(opened) ? ARCHIVE_FAILED : seek(opened, offset, origin);
}

int archive_read_free(archive* opened) {
    static const auto free = find_own(&::archive_read_free, "archive_read_free");
    broken_archives().with([&](auto& broken) { broken.erase(opened); });
    return free(opened);
}
}
