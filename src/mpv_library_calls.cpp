// What libmpv calls here instead of in four of its libraries. It asks for these functions by name, and the
// system looks in this program first, since src/CMakeLists.txt exports them.
//
// Archives: mpv closes one that it cannot read on in, as where only half of it has come, and opens it anew
// when the film is sought in next. It aborts there unless the archive's file has been rewound, so that is
// done here.
//
// DVDs and Blu-rays: a damaged one would end the player, and is refused. Opening a DVD prints its title and
// path, which may be private. And libdvdcss, where it is installed, keeps a folder with a disc's title, so
// that its keys need not be sought again: of a private one it is told to keep none.
//
// FFmpeg's messages: mpv would also log those of the player's own work, such as thumbnails of private films.
#include <archive.h>

#include <atomic>
#include <cstdarg>
#include <cstdlib>
#include <map>
#include <string>

#include "platform/library.h"
#include "platform/locked.h"
#include "src/media/decode/libav.h"
#include "src/media/private_media.h"
#include "src/windows/mpv/disc_trial.h"
#include "src/windows/mpv/lib_mpv.h"

namespace {

using namespace qv;

// A function of libmpv's libraries.
template <class Function>
Function* find_own(const char* name) {
    return platform::Library::load(windows::libmpv_path()).value().function<Function>(name).value();
}

// How to rewind the file of an archive that mpv has open.
struct ArchiveFile {
    void* file = nullptr;
    archive_open_callback* rewind = nullptr;
};
platform::Locked<std::map<archive*, ArchiveFile>>& archive_files() {
    static auto& files = *new platform::Locked<std::map<archive*, ArchiveFile>>;
    return files;
}

struct DvdLogger {
    void (*log)(void* context, int level, const char* format, va_list values);
};
constexpr DvdLogger no_dvd_log{[](void*, int, const char*, va_list) {}};

// It stays until the next disc: libdvdcss may also ask when another part of this one is played.
void choose_folder_for_keys(const char* disc) {
    constexpr const char* folder = "DVDCSS_CACHE";  // is there since the start (platform/program.h)
    static const std::string viewers = std::getenv(folder);
    if (viewers.empty()) ::setenv(folder, media::is_private_media(disc) ? "off" : "", 1);
}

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
    choose_folder_for_keys(path);
    return windows::disc_passes(windows::dvd_trial, path) ? open(dvd, nullptr, &no_dvd_log, path) : 0;
}

void* bd_open(const char* path, const char* keys) {
    static const auto open = find_own<void*(const char* path, const char* keys)>("bd_open");
    return windows::disc_passes(windows::blu_ray_trial, path) ? open(path, keys) : nullptr;
}

int archive_read_append_callback_data(archive* opened, void* file) {
    static const auto append =
        find_own<decltype(::archive_read_append_callback_data)>("archive_read_append_callback_data");
    archive_files().with([&](auto& files) { files.try_emplace(opened, file); });  // the first of its volumes
    return append(opened, file);
}

int archive_read_set_open_callback(archive* opened, archive_open_callback* open) {
    static const auto set =
        find_own<decltype(::archive_read_set_open_callback)>("archive_read_set_open_callback");
    archive_files().with([&](auto& files) {
        if (const auto known = files.find(opened); known != files.end()) known->second.rewind = open;
    });
    return set(opened, open);
}

int archive_read_close(archive* opened) {
    static const auto close = find_own<decltype(::archive_read_close)>("archive_read_close");
    static const auto error = find_own<decltype(::archive_errno)>("archive_errno");
    const bool has_failed = error(opened) != 0;
    const int code = close(opened);
    const auto known = archive_files().with([&](auto& files) { return files.extract(opened); });
    if (has_failed && known && known.mapped().rewind) known.mapped().rewind(opened, known.mapped().file);
    return code;
}
}
