#include "src/windows/playback/kept_place.h"

#include <fmt/core.h>

#include <chrono>
#include <cstdint>
#include <future>
#include <iterator>
#include <map>
#include <string>
#include <utility>

#include "src/media/private_media.h"
#include "src/windows/playback/core.h"
#include "src/windows/playback/picture_control.h"

namespace qv::windows {

namespace {

constexpr const char* keeps_new_place = "file-local-options/save-position-on-quit";
constexpr std::chrono::milliseconds follow_timeout{500};

// What this thread's core opened last.
struct Film {
    std::string path;
    std::int64_t number_in_list = 0;
    std::string origin;           // the list that mpv took it from, whose name it would keep too
    bool gets_new_place = false;  // at the end, unless that is withheld
    bool is_withheld = false;
};
thread_local Film film;
// Such lists by the ids of their first films; an empty text where one ends.
thread_local std::map<std::int64_t, std::string> origins{{0, ""}};

bool is_private() {
    // The first asks no disk, which may be slow. Only a disk can tell that a film lies in no allowed folder.
    media::PrivateMediaList named = media::private_media();
    named.allowed.clear();
    return media::source_matches_private_list(film.path, named) || media::may_play_private_media(film.path) ||
           (!film.origin.empty() && media::is_private_media(film.origin));
}

// Under this number the answers are not for the interface.
void run_later(const Mpv& mpv, const char** command, std::uint64_t number = picture_control_observer) {
    mpv.lib().mpv_command_async(mpv.handle(), number, command);
}

// What `keeps_new_place` is to be from now on; nullptr if it stays.
const char* changed_choice() {
    if (!film.gets_new_place || film.is_withheld == is_private()) return nullptr;
    film.is_withheld = !film.is_withheld;
    return film.is_withheld ? "no" : "yes";
}

}  // namespace

void withhold_new_place(const Mpv& mpv) {
    if (const char* choice = changed_choice()) mpv.set_property(keeps_new_place, choice);
}

void follow_privacy(const CoreTask& task) {
    std::promise<void> followed;
    // Whoever changes it from now on waits for an event of his own.
    task.player.privacy_followed.with([&](std::promise<void>& awaited) { std::swap(followed, awaited); });
    if (const char* choice = changed_choice()) {
        const char* command[] = {"set", keeps_new_place, choice, nullptr};
        run_later(task.mpv, command);
    }
    followed.set_value();
}

void announce_privacy(PlayerState& player) {
    std::promise<void> promise;
    const auto followed = promise.get_future();
    {
        const auto mpv = lock_mpv_core(player);
        if (!mpv) return;
        player.privacy_followed.set(std::move(promise));
        const char* command[] = {"ignore", nullptr};
        run_later(**mpv, command, privacy_observer);
    }
    followed.wait_for(follow_timeout);
}

void let_last_film_go(const Mpv&) { film.gets_new_place = false; }

void restore_kept_place(const Mpv& mpv) {
    film = {.path = mpv.text("path").value_or(""),
            .number_in_list = mpv.integer("playlist-playing-pos"),
            .gets_new_place = mpv.flag("save-position-on-quit")};
    const std::string id = fmt::format("playlist/{}/id", film.number_in_list);
    film.origin = std::prev(origins.upper_bound(mpv.integer(id.c_str())))->second;
    withhold_new_place(mpv);
    // Else "start" is the viewer's own, for all films.
    const bool is_for_film = mpv.flag("option-info/start/set-locally") && mpv.text("start") != "none";
    const char* command[] = {"write-watch-later-config", nullptr};
    // It may also come from whoever opens the film, and of a private one nothing is to stay.
    if (is_for_film && mpv.flag("resume-playback") && !is_private())
        mpv.lib().mpv_command(mpv.handle(), command);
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

}  // namespace qv::windows
