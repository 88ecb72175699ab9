// A damaged DVD or Blu-ray would end the player, and is refused.
//
// Behind its film a DVD goes on with its menu, often for ever, or begins anew, which mpv would play as a part
// of the film. It ends there. It may also go on with its next title, which mpv plays; but places that mpv
// seeks are those of the film.
//
// Opening a DVD prints its title and path, which may be private. And libdvdcss, where it is installed, keeps
// a folder with a disc's title, so that its keys need not be sought again: of a private one it is told to
// keep none.
#include <cstdarg>
#include <cstdint>
#include <cstdlib>
#include <map>
#include <string>

#include "platform/locked.h"
#include "src/media/private_media.h"
#include "src/mpv_library_calls/library_function.h"
#include "src/windows/mpv/disc_trial.h"

namespace {

using namespace qv;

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
    std::string disc;
    std::int32_t tried_title = 0;  // see disc_trial.h
    std::int32_t title = 0;
    std::int32_t told_title = 0;  // the first one with the same parts
    std::uint64_t length = 0;     // in 1/90000 s
    std::uint64_t reached = 0;    // so far has it been read
    bool has_ended = false;
};
platform::Locked<std::map<void*, DvdFilm>>& dvd_films() {
    static auto& films = *new platform::Locked<std::map<void*, DvdFilm>>;
    return films;
}

std::uint64_t length_of_title(void* dvd, std::int32_t title) {
    using Describe =
        std::uint32_t(void* dvd, std::int32_t title, std::uint64_t** chapters, std::uint64_t* length);
    static const auto describe = library_function<Describe>("dvdnav_describe_title_chapters");
    std::uint64_t* chapters = nullptr;
    std::uint64_t length = 0;
    describe(dvd, title, &chapters, &length);
    std::free(chapters);
    return length;
}

// 0 in a menu, and where the disc does not say.
std::int32_t current_title(void* dvd) {
    static const auto find = library_function<int(void* dvd, std::int32_t* title, std::int32_t* chapter)>(
        "dvdnav_current_title_info");
    std::int32_t title = 0;
    std::int32_t chapter = 0;
    find(dvd, &title, &chapter);
    return title;
}

bool is_in_menu(void* dvd) {
    static const auto is_in_title = library_function<std::int8_t(void* dvd)>("dvdnav_is_domain_vts");
    return is_in_title(dvd) == 0;
}

}  // namespace

extern "C" {

int dvdnav_open(void** dvd, const char* path) {
    using Open = int(void** dvd, void* context, const DvdLogger* logger, const char* path);
    static const auto open = library_function<Open>("dvdnav_open2");
    choose_folder_for_keys(path);
    const auto tried_title = windows::try_disc(windows::dvd_trial, path);
    if (!tried_title) return 0;
    const int status = open(dvd, nullptr, &no_dvd_log, path);
    dvd_films().with([&](auto& films) { films[*dvd] = {.disc = path, .tried_title = *tried_title}; });
    return status;
}

void* bd_open(const char* path, const char* keys) {
    static const auto open = library_function<void*(const char* path, const char* keys)>("bd_open");
    return windows::try_disc(windows::blu_ray_trial, path) ? open(path, keys) : nullptr;
}

int dvdnav_title_play(void* dvd, std::int32_t title) {
    static const auto play = library_function<decltype(::dvdnav_title_play)>("dvdnav_title_play");
    DvdFilm film = dvd_films().with([&](auto& films) { return films[dvd]; });
    if (film.tried_title != 0 && film.tried_title != title &&
        !windows::try_disc(windows::dvd_trial, film.disc, title))
        return 0;
    const int status = play(dvd, title);
    film = {.disc = film.disc,
            .tried_title = film.tried_title == 0 ? 0 : title,
            .title = title,
            .told_title = current_title(dvd),
            .length = length_of_title(dvd, title)};
    dvd_films().with([&](auto& films) { films[dvd] = film; });
    return status;
}

int dvdnav_get_next_block(void* dvd, std::uint8_t* block, std::int32_t* event, std::int32_t* length) {
    static const auto next = library_function<decltype(::dvdnav_get_next_block)>("dvdnav_get_next_block");
    static const auto time = library_function<std::int64_t(void* dvd)>("dvdnav_get_current_time");
    constexpr std::int32_t cell_change = 6;
    constexpr std::int32_t stop = 8;
    constexpr int done = 1;
    DvdFilm film = dvd_films().with([&](auto& films) { return films[dvd]; });
    int status = done;
    if (!film.has_ended) {
        status = next(dvd, block, event, length);
        const bool has_stopped = *event == stop;
        const bool in_menu = is_in_menu(dvd);
        // A menu may also come before the film, or interrupt it.
        film.has_ended = has_stopped || (in_menu && film.reached > film.length / 2);
        if (!in_menu && !film.has_ended) {
            film.reached = static_cast<std::uint64_t>(time(dvd));
            if (film.told_title == 0) film.told_title = current_title(dvd);
        }
        // No place can be sought before the disc has gone on with its menu, or has begun anew.
        for (int count = 0; film.has_ended && count < 20 && *event != cell_change; ++count)
            next(dvd, block, event, length);
        dvd_films().with([&](auto& films) { films[dvd] = film; });
    }
    if (film.has_ended) *event = stop;
    return status;
}

// mpv reads ahead, so the disc may be behind its film before the viewer has come to the end.
int dvdnav_time_search(void* dvd, std::uint64_t time) {
    static const auto search = library_function<decltype(::dvdnav_time_search)>("dvdnav_time_search");
    const DvdFilm film = dvd_films().with([&](auto& films) { return films[dvd]; });
    if (film.has_ended || current_title(dvd) != film.told_title) dvdnav_title_play(dvd, film.title);
    return search(dvd, time);
}

int dvdnav_close(void* dvd) {
    static const auto close = library_function<decltype(::dvdnav_close)>("dvdnav_close");
    dvd_films().with([&](auto& films) { films.erase(dvd); });
    return close(dvd);
}
}
