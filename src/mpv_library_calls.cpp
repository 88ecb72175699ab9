// What libmpv calls here instead of in four of its libraries. It asks for these functions by name, and the
// system looks in this program first, since src/CMakeLists.txt exports them.
//
// Archives: mpv closes one that it cannot read on in, as where only half of it has come, and opens it anew
// when the film is sought in next. It aborts there unless the archive's file has been rewound, so that is
// done here. A link's server may be gone by then, so it is asked only when mpv reads on.
//
// DVDs and Blu-rays: a damaged one would end the player, and is refused. Opening a DVD prints its title and
// path, which may be private. And libdvdcss, where it is installed, keeps a folder with a disc's title, so
// that its keys need not be sought again: of a private one it is told to keep none.
//
// Behind its film a DVD goes on with its menu, often for ever, which mpv would play as a part of the film. It
// ends there.
//
// FFmpeg's messages: mpv would also log those of the player's own work, such as thumbnails of private films.
#include <archive.h>

#include <atomic>
#include <cstdarg>
#include <cstdint>
#include <cstdlib>
#include <map>
#include <set>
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

// The file of an archive that mpv has open, and mpv's functions for it.
struct ArchiveFile {
    void* file = nullptr;
    archive_open_callback* rewind = nullptr;
    archive_seek_callback* seek = nullptr;  // none where only ever the next byte can be read
    bool is_read = false;                   // mpv only tries some out, and closes their files before them
};
platform::Locked<std::map<archive*, ArchiveFile>>& archive_files() {
    static auto& files = *new platform::Locked<std::map<archive*, ArchiveFile>>;
    return files;
}

thread_local bool rewinds_archive = false;

void rewind_file(archive* opened, const ArchiveFile& file) {
    rewinds_archive = true;
    // A file in another archive that can't be read on in is only at its beginning after the second call.
    if (file.rewind(opened, file.file) != ARCHIVE_OK) file.rewind(opened, file.file);
    rewinds_archive = false;
}

// Links that are to be read from their beginning next.
platform::Locked<std::set<AVIOContext*>>& rewound_links() {
    static auto& links = *new platform::Locked<std::set<AVIOContext*>>;
    return links;
}

std::int64_t seek_link(AVIOContext* link, std::int64_t place, int origin) {
    static const auto seek = find_own<decltype(::avio_seek)>("avio_seek");
    const std::int64_t reached = seek(link, place, origin);
    if (reached >= 0) rewound_links().with([&](auto& links) { links.erase(link); });
    return reached;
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

struct DvdFilm {
    int title = 0;
    bool has_begun = false;
};
platform::Locked<std::map<void*, DvdFilm>>& dvd_films() {
    static auto& films = *new platform::Locked<std::map<void*, DvdFilm>>;
    return films;
}

bool is_in_menu(void* dvd) {
    static const auto is_in_title = find_own<std::int8_t(void* dvd)>("dvdnav_is_domain_vts");
    return is_in_title(dvd) == 0;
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

int dvdnav_title_play(void* dvd, std::int32_t title) {
    static const auto play = find_own<decltype(::dvdnav_title_play)>("dvdnav_title_play");
    dvd_films().with([&](auto& films) { films[dvd] = {.title = title}; });
    return play(dvd, title);
}

int dvdnav_get_next_block(void* dvd, std::uint8_t* block, std::int32_t* event, std::int32_t* length) {
    static const auto next = find_own<decltype(::dvdnav_get_next_block)>("dvdnav_get_next_block");
    constexpr std::int32_t stop = 8;
    const int status = next(dvd, block, event, length);
    const bool in_menu = is_in_menu(dvd);
    dvd_films().with([&](auto& films) {
        DvdFilm& film = films[dvd];
        if (!in_menu) film.has_begun = true;
        if (in_menu && film.has_begun) *event = stop;
    });
    return status;
}

// mpv reads ahead, so the disc may be in its menu before the viewer has come to the film's end.
int dvdnav_time_search(void* dvd, std::uint64_t time) {
    static const auto search = find_own<decltype(::dvdnav_time_search)>("dvdnav_time_search");
    const DvdFilm film = dvd_films().with([&](auto& films) { return films[dvd]; });
    if (film.has_begun && is_in_menu(dvd)) dvdnav_title_play(dvd, film.title);
    return search(dvd, time);
}

int dvdnav_close(void* dvd) {
    static const auto close = find_own<decltype(::dvdnav_close)>("dvdnav_close");
    dvd_films().with([&](auto& films) { films.erase(dvd); });
    return close(dvd);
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
    archive_files().with([&](auto& files) { files[opened].rewind = open; });
    return set(opened, open);
}

int archive_read_set_seek_callback(archive* opened, archive_seek_callback* seek) {
    static const auto set =
        find_own<decltype(::archive_read_set_seek_callback)>("archive_read_set_seek_callback");
    archive_files().with([&](auto& files) { files[opened].seek = seek; });
    return set(opened, seek);
}

// Leaves the file at its beginning, as mpv may close the archive without reading on.
int archive_read_open1(archive* opened) {
    static const auto open = find_own<decltype(::archive_read_open1)>("archive_read_open1");
    const int code = open(opened);
    const ArchiveFile file = archive_files().with([&](auto& files) { return files[opened]; });
    if (!file.seek) return code;
    const std::int64_t place = file.seek(opened, file.file, 0, SEEK_CUR);
    rewind_file(opened, file);
    file.seek(opened, file.file, place, SEEK_SET);  // mpv goes there when it reads on
    return code;
}

int archive_read_next_header(archive* opened, archive_entry** entry) {
    static const auto read = find_own<decltype(::archive_read_next_header)>("archive_read_next_header");
    archive_files().with([&](auto& files) { files[opened].is_read = true; });
    return read(opened, entry);
}

int archive_read_close(archive* opened) {
    static const auto close = find_own<decltype(::archive_read_close)>("archive_read_close");
    const int code = close(opened);
    const auto known = archive_files().with([&](auto& files) { return files.extract(opened); });
    if (known && known.mapped().seek && known.mapped().is_read) rewind_file(opened, known.mapped());
    return code;
}

std::int64_t avio_seek(AVIOContext* link, std::int64_t place, int origin) {
    if (!rewinds_archive || place != 0) return seek_link(link, place, origin);
    rewound_links().with([&](auto& links) { links.insert(link); });
    return 0;
}

int avio_read_partial(AVIOContext* link, unsigned char* buffer, int size) {
    static const auto read = find_own<decltype(::avio_read_partial)>("avio_read_partial");
    if (rewound_links().with([&](const auto& links) { return links.contains(link); })) {
        if (const std::int64_t reached = seek_link(link, 0, SEEK_SET); reached < 0)
            return static_cast<int>(reached);
    }
    return read(link, buffer, size);
}

int avio_close(AVIOContext* link) {
    static const auto close = find_own<decltype(::avio_close)>("avio_close");
    rewound_links().with([&](auto& links) { links.erase(link); });
    return close(link);
}
}
