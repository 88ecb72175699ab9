// What libmpv calls here instead of in three of its libraries. It asks for these functions by name, and the
// system looks in this program first, since src/CMakeLists.txt exports them.
//
// Archives: mpv closes one that it cannot read on in, as where only half of it has come, and aborts when the
// film is sought in next. So it is told that the data ends there, and opens the archive anew for the next
// seek.
//
// DVDs: opening one prints its title and path, which may be private.
//
// FFmpeg's messages: mpv would also log those of the player's own work, such as thumbnails of private films.
#include <archive.h>

#include <atomic>
#include <cstdarg>
#include <set>

#include "platform/library.h"
#include "platform/locked.h"
#include "src/media/decode/libav.h"
#include "src/windows/mpv/lib_mpv.h"

namespace {

using namespace qv;

// A function of libmpv's libraries.
template <class Function>
Function* find_own(const char* name) {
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

struct DvdLogger {
    void (*log)(void* context, int level, const char* format, va_list values);
};
constexpr DvdLogger no_dvd_log{[](void*, int, const char*, va_list) {}};

using LogCallback = void (*)(void* context, int level, const char* format, va_list values);
std::atomic<LogCallback> mpvs_log;

void log_for_mpv(void* context, int level, const char* format, va_list values) {
    if (!media::is_ffmpeg_kept_from_mpv_log()) mpvs_log.load()(context, level, format, values);
}

}  // namespace

extern "C" {

void av_log_set_callback(LogCallback log) {
    static const auto set = find_own<decltype(::av_log_set_callback)>("av_log_set_callback");
    mpvs_log = log;
    set(log_for_mpv);
}

int dvdnav_open(void** dvd, const char* path) {
    using Open = int(void** dvd, void* context, const DvdLogger* logger, const char* path);
    static const auto open = find_own<Open>("dvdnav_open2");
    return open(dvd, nullptr, &no_dvd_log, path);
}

la_ssize_t archive_read_data(archive* opened, void* buffer, std::size_t size) {
    static const auto read = find_own<decltype(::archive_read_data)>("archive_read_data");
    if (is_broken(opened)) return 0;
    const la_ssize_t count = read(opened, buffer, size);
    if (count != ARCHIVE_FATAL) return count;
    broken_archives().with([&](auto& broken) { broken.insert(opened); });
    return ARCHIVE_FAILED;
}

la_int64_t archive_seek_data(archive* opened, la_int64_t offset, int origin) {
    static const auto seek = find_own<decltype(::archive_seek_data)>("archive_seek_data");
    return is_broken(opened) ? ARCHIVE_FAILED : seek(opened, offset, origin);
}

int archive_read_free(archive* opened) {
    static const auto free = find_own<decltype(::archive_read_free)>("archive_read_free");
    broken_archives().with([&](auto& broken) { broken.erase(opened); });
    return free(opened);
}
}
