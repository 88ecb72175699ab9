#include "src/windows/playback/kept_place.h"

#include <fmt/core.h>

#include <algorithm>
#include <iterator>
#include <utility>

#include "src/windows/playback/picture_control.h"
#include "src/windows/playback/place_journal.h"

namespace qv::windows {

KeptPlace::~KeptPlace() { windows::note_places(this, {}); }

void KeptPlace::note_film(std::int64_t number) {
    const auto entry = [&](const char* what) { return fmt::format("playlist/{}/{}", number, what); };
    const std::int64_t id = mpv_.integer(entry("id").c_str());
    film_ = {.path = mpv_.raw_text(entry("filename").c_str()).value_or(""),
             .number_in_list = number,
             .origin = std::prev(origins_.upper_bound(id))->second,
             .is_named_without_folders = false,
             .private_names = {},
             .judged_by = {}};
}

// Where mpv keeps a place in the list that the film was taken from, and in each folder that the list lies in.
std::vector<std::string> KeptPlace::lists_and_folders() const {
    std::vector<std::string> names;
    for (std::string name = film_.origin; !name.empty();) {
        names.push_back(name);
        // An address has no folders, and may be a whole list. mpv takes one slash at a time.
        if (is_address(name) || name == "/" || !name.contains('/')) break;
        name.resize(std::max<std::size_t>(name.rfind('/'), 1));
    }
    return names;
}

// The names under which mpv keeps the place in a private film. None for a public film.
std::vector<KeptPlace::Name> KeptPlace::private_names() const {
    std::vector<Name> names;
    for (const std::string& name : lists_and_folders()) {
        if (!media::is_known_as_private(name)) break;
        names.push_back({name, true});
    }
    const bool is_private = media::is_known_as_private(film_.path);
    if (names.empty() && !is_private) return names;
    // A folder would go on with a public list, too, and there with this film.
    if (names.empty() && !film_.origin.empty()) names.push_back({film_.origin, false});
    names.push_back({film_.path, is_private});
    return names;
}

// The answers are not for the interface.
void KeptPlace::run_later(const char** command) const {
    mpv_.lib().mpv_command_async(mpv_.handle(), picture_control_observer, command);
}

void KeptPlace::note_next_film() {
    note_film(mpv_.integer("playlist-current-pos"));
    note_options();
    note_places();
    delete_left_places();  // before the viewer keeps another place
}

void KeptPlace::note_places() const {
    std::vector<std::string> names = lists_and_folders();
    if (!film_.path.empty()) names.push_back(film_.path);
    std::vector<NotedPlace> places;
    for (const std::string& name : names) {
        const bool is_private = std::ranges::any_of(
            film_.private_names, [&](const Name& found) { return found.is_private && found.text == name; });
        places.push_back({name, files_of(name), is_private});
    }
    windows::note_places(this, std::move(places));
}

void KeptPlace::judge_film() {
    film_.judged_by = media::private_media();
    film_.private_names = private_names();
    note_places();
}

void KeptPlace::restore() {
    // Only where a script has put another film in its place. Where the viewer has left it already, the list
    // may name it no more, or the next one by its number.
    if (const std::string path = mpv_.raw_text("path").value_or(""); path != film_.path) {
        note_film(mpv_.integer("playlist-playing-pos"));
        film_.path = path;
    }
    files_.settle_folder(mpv_);
    note_options();
    judge_film();
    // Else "start" is the viewer's own, for all films.
    const bool is_for_film = mpv_.flag("option-info/start/set-locally") && mpv_.text("start") != "none";
    const char* command[] = {"write-watch-later-config", nullptr};
    // It may also come from whoever opens the film, and of a private one nothing is to stay.
    if (is_for_film && mpv_.flag("resume-playback") && film_.private_names.empty())
        mpv_.lib().mpv_command(mpv_.handle(), command);
}

void KeptPlace::release() {
    // This is no film's name where the film had no place, since another window may have kept one meanwhile;
    // where the viewer has left the film by now; and where he has mpv ignore all places.
    const char* forget[] = {"expand-properties", "delete-watch-later-config",
                            "${!option-info/start/set-locally==yes:!}${?playback-abort==yes:!}"
                            "${?resume-playback==no:!}${path}",
                            nullptr};
    const char* leave_start[] = {"change-list", "file-local-options/watch-later-options", "remove", "start",
                                 nullptr};
    for (const char** command : {forget, leave_start}) run_later(command);
}

void KeptPlace::note_end(const mpv_event_end_file& end) {
    // Not by the reason: another one hides it if the viewer goes on to the next film meanwhile.
    if (end.playlist_insert_num_entries > 0) {
        origins_[end.playlist_insert_id] = film_.path;
        origins_[end.playlist_insert_id + end.playlist_insert_num_entries] = "";
    }
    if (end.error != MPV_ERROR_LOADING_FAILED && end.error != MPV_ERROR_UNKNOWN_FORMAT) return;
    // This is no film's name where there is no list, or the film has another number in it by now; and where
    // the viewer has mpv ignore all places. mpv logs the text as it stands here, without the name.
    const std::string name = fmt::format(
        "${{?playlist-count==1:!}}${{!playlist/{0}/id=={1}:!}}${{?resume-playback==no:!}}"
        "${{playlist/{0}/filename}}",
        film_.number_in_list, end.playlist_entry_id);
    const char* command[] = {"expand-properties", "delete-watch-later-config", name.c_str(), nullptr};
    run_later(command);
}

void KeptPlace::end_film() {
    note_options();
    forget_private_film();
    film_ = {};
    windows::note_places(this, {});
}

void KeptPlace::note_options() {
    files_.note_folder(mpv_);
    film_.is_named_without_folders |= mpv_.flag("ignore-path-in-watch-later-config");
}

std::vector<std::filesystem::path> KeptPlace::files_of(const std::string& name) const {
    auto files = files_.find(name, PlaceFiles::Names::with_folders);
    // Perhaps for a part of the film alone.
    if (film_.is_named_without_folders)
        std::ranges::copy(files_.find(name, PlaceFiles::Names::without_folders), std::back_inserter(files));
    return files;
}

void KeptPlace::forget(const Name& name) const { std::ranges::for_each(files_of(name.text), delete_place); }

bool KeptPlace::forget_private_film() {
    if (film_.path.empty()) return false;
    // A disk that has been silent since could not say it again.
    if (film_.judged_by != media::private_media()) judge_film();
    for (const Name& name : film_.private_names) forget(name);
    return !film_.private_names.empty();
}

void KeptPlace::leave_last_film() {
    if (!forget_private_film()) return;
    // mpv has yet to quit, and would keep the place again.
    const char* command[] = {"set", "save-position-on-quit", "no", nullptr};
    run_later(command);
}

void KeptPlace::forget_left_film() const {
    const bool is_judged = film_.judged_by == media::private_media();
    for (const Name& name : film_.private_names)
        if (name.is_private && (is_judged || media::is_known_as_private(name.text))) forget(name);
}

}  // namespace qv::windows
