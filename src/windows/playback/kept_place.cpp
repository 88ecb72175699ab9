#include "src/windows/playback/kept_place.h"

#include <fmt/core.h>

#include <cstdint>
#include <iterator>
#include <map>
#include <string>
#include <vector>

#include "src/media/private_media.h"
#include "src/windows/playback/picture_control.h"

namespace qv::windows {

namespace {

// What this thread's core opened last, or is about to open.
struct Film {
    std::string path;
    std::int64_t number_in_list = 0;
    std::string origin;  // the list that mpv took it from
    // What `private_names` found, and by which list.
    std::vector<std::string> private_names;
    media::PrivateMediaList judged_by;
};
thread_local Film film;
// Such lists by the ids of their first films; an empty text where one ends.
thread_local std::map<std::int64_t, std::string> origins{{0, ""}};

// As mpv has it, since it names places by the bytes; empty if there is none.
std::string raw_text(const Mpv& mpv, const char* property) {
    char* value = nullptr;
    if (mpv.lib().mpv_get_property(mpv.handle(), property, MPV_FORMAT_STRING, &value) < 0) return "";
    std::string text = value;
    mpv.lib().mpv_free(value);
    return text;
}

void note_film(const Mpv& mpv, std::int64_t number) {
    const auto entry = [&](const char* what) { return fmt::format("playlist/{}/{}", number, what); };
    const std::int64_t id = mpv.integer(entry("id").c_str());
    film = {.path = raw_text(mpv, entry("filename").c_str()),
            .number_in_list = number,
            .origin = std::prev(origins.upper_bound(id))->second,
            .private_names = {},
            .judged_by = {}};
}

// The names under which mpv keeps the place of a private film: it also keeps that of the list, and of each
// folder that the list lies in. None for a public film.
std::vector<std::string> private_names() {
    std::vector<std::string> names;
    for (std::string name = film.origin; !name.empty() && media::is_known_as_private(name);) {
        names.push_back(name);
        // A link has no folders, and may be a whole list. mpv takes one slash at a time.
        name.resize(name.contains("://") || !name.contains('/') ? 0 : name.rfind('/'));
    }
    if (names.empty() && !media::is_known_as_private(film.path)) return names;
    // A folder would go on with a public list, too, and there with this film.
    if (names.empty() && !film.origin.empty()) names.push_back(film.origin);
    names.push_back(film.path);
    return names;
}

// The answers are not for the interface.
void run_later(const Mpv& mpv, const char** command) {
    mpv.lib().mpv_command_async(mpv.handle(), picture_control_observer, command);
}

// False if the film is not known to be private.
bool forget_private_place(const Mpv& mpv) {
    // A disk that has been silent since could not say it again.
    if (film.judged_by != media::private_media()) judge_film(mpv);
    for (const std::string& name : film.private_names) {
        const char* command[] = {"delete-watch-later-config", name.c_str(), nullptr};
        run_later(mpv, command);
    }
    return !film.private_names.empty();
}

}  // namespace

void note_next_film(const Mpv& mpv) { note_film(mpv, mpv.integer("playlist-current-pos")); }

void judge_film(const Mpv&) {
    film.judged_by = media::private_media();
    film.private_names = private_names();
}

void restore_kept_place(const Mpv& mpv) {
    // Only where a script has put another film in its place. Where the viewer has left it already, the list
    // may name it no more, or the next one by its number.
    if (const std::string path = raw_text(mpv, "path"); path != film.path) {
        note_film(mpv, mpv.integer("playlist-playing-pos"));
        film.path = path;
    }
    judge_film(mpv);
    // Else "start" is the viewer's own, for all films.
    const bool is_for_film = mpv.flag("option-info/start/set-locally") && mpv.text("start") != "none";
    const char* command[] = {"write-watch-later-config", nullptr};
    // It may also come from whoever opens the film, and of a private one nothing is to stay.
    if (is_for_film && mpv.flag("resume-playback") && film.private_names.empty())
        mpv.lib().mpv_command(mpv.handle(), command);
}

void release_kept_place(const Mpv& mpv) {
    // This is no film's name where the film had no place, since another window may have kept one meanwhile;
    // where the viewer has left the film by now; and where he has mpv ignore all places.
    const char* forget[] = {"expand-properties", "delete-watch-later-config",
                            "${!option-info/start/set-locally==yes:!}${?playback-abort==yes:!}"
                            "${?resume-playback==no:!}${path}",
                            nullptr};
    const char* leave_start[] = {"change-list", "file-local-options/watch-later-options", "remove", "start",
                                 nullptr};
    for (const char** command : {forget, leave_start}) run_later(mpv, command);
}

void note_end(const Mpv& mpv, const mpv_event_end_file& end) {
    if (end.reason == MPV_END_FILE_REASON_REDIRECT) {
        origins[end.playlist_insert_id] = film.path;
        origins[end.playlist_insert_id + end.playlist_insert_num_entries] = "";
    }
    if (end.error != MPV_ERROR_LOADING_FAILED && end.error != MPV_ERROR_UNKNOWN_FORMAT) return;
    // This is no film's name where there is no list, or the film has another number in it by now; and where
    // the viewer has mpv ignore all places. mpv logs the text as it stands here, without the name.
    const std::string name = fmt::format(
        "${{?playlist-count==1:!}}${{!playlist/{0}/id=={1}:!}}${{?resume-playback==no:!}}"
        "${{playlist/{0}/filename}}",
        film.number_in_list, end.playlist_entry_id);
    const char* command[] = {"expand-properties", "delete-watch-later-config", name.c_str(), nullptr};
    run_later(mpv, command);
}

void end_private_film(const Mpv& mpv) {
    if (!forget_private_place(mpv)) return;
    // mpv logs the names as it does so.
    const char* command[] = {"ignore", nullptr};
    mpv.lib().mpv_command(mpv.handle(), command);
}

void leave_last_film(const Mpv& mpv) {
    if (film.path.empty() || !forget_private_place(mpv)) return;
    // mpv has yet to quit, and nobody would hear of it.
    const char* command[] = {"set", "save-position-on-quit", "no", nullptr};
    run_later(mpv, command);
}

}  // namespace qv::windows
