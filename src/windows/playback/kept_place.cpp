#include "src/windows/playback/kept_place.h"

#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <cstddef>
#include <functional>
#include <iterator>
#include <memory>
#include <ranges>
#include <string_view>
#include <utility>

#include "base/text_parsing.h"
#include "platform/files.h"
#include "platform/interruptible.h"
#include "src/media/cache/moved_films.h"
#include "src/windows/playback/opening_errors.h"
#include "src/windows/playback/own_observers.h"
#include "src/windows/playback/place_journal.h"

namespace qv::windows {

namespace {

using namespace std::string_view_literals;

constexpr const char* name_option = "ignore-path-in-watch-later-config";
constexpr const char* edition = "edition";
constexpr std::chrono::milliseconds places_disk_moment{200};

// If the player ends before the disk answers, the next start deletes them.
void delete_places(std::vector<NotedPlace> leaving) {
    if (leaving.empty()) return;
    const auto places = std::make_shared<const std::vector<NotedPlace>>(std::move(leaving));
    note_places(places.get(), *places);
    ask_places_disk([places] {
        for (const NotedPlace& place : *places)
            for (const std::filesystem::path& file : place.files) delete_private_place(file, place.name);
        note_places(places.get(), {});
    });
}

// Another player that has the film open as a private one brings its place back itself.
bool is_set_aside_elsewhere(const std::filesystem::path& file) {
    return counts_aside(file) && is_private_elsewhere(file);
}

// For when the viewer hides the film later. mpv has written the places by now, and none comes after this.
void label_places(const std::vector<NotedPlace>& places, bool is_all_private) {
    if (places.empty()) return;
    const auto label = [places, is_all_private] {
        if (is_all_private) set_former_places_aside(places);
        for (const NotedPlace& place : places | std::views::reverse)  // as there
            for (const std::filesystem::path& file : place.files) {
                const bool is_private = place.is_private == true;
                if (is_private || !is_set_aside_elsewhere(file))
                    bring_place_back(file, place.name, is_private);
                if (!is_private) label_place(file, place.name);
                if (is_private_elsewhere(file)) copy_marked_place_aside(file);
            }
        // The film may have been moved and hidden while it played.
        const NotedPlace& film = places.back();
        if (is_address(film.name) || platform::path_exists(film.name)) return;
        const auto is_of_hidden_film = media::files_of_moved_films(media::private_media());
        for (const std::filesystem::path& file : film.files)
            if (is_of_hidden_film(file)) delete_place(file);
    };
    ask_places_disk(label, places_disk_moment);
}

// Whether the film came to its end, where the viewer may have set it. Nothing but mpv's log tells: elsewhere,
// whoever quits or opens another film right after the end hides it.
bool has_come_to_end(const Mpv& log) {
    for (;;) {
        const mpv_event& event = *log.lib().mpv_wait_event(log.handle(), 0);
        if (event.event_id == MPV_EVENT_NONE) return false;
        if (event.event_id != MPV_EVENT_LOG_MESSAGE) continue;
        const auto& line = *static_cast<mpv_event_log_message*>(event.data);
        if (line.prefix == "cplayer"sv && std::string_view(line.text).starts_with("EOF code: 1 "))
            return true;
    }
}

}  // namespace

KeptPlace::~KeptPlace() { windows::note_places(this, {}); }

void KeptPlace::note_film(std::int64_t number, std::string path) {
    const std::int64_t id = mpv_.integer(fmt::format("playlist/{}/id", number).c_str());
    film_ = {.path = std::move(path),
             .number_in_list = number,
             .origin = std::prev(origins_.upper_bound(id))->second,
             .is_named_without_folders = false,
             .places = {},
             .judged_by = {},
             .is_judged_for_good = true,
             .time = {},
             .log = {},
             .starts_in_list = 0,
             .keeps_edition = false};
    const auto former = std::make_shared<FormerPlaces>();
    // mpv keeps a place in the list that the film was taken from, too, and in each folder that it lies in.
    for (std::string name = film_.origin; !name.empty();) {
        film_.places.push_back({.name = name, .files = {}, .former = former});
        // An address has no folders, and may be a whole list. mpv takes one slash at a time.
        if (is_address(name) || name == "/" || !name.contains('/')) break;
        name.resize(std::max<std::size_t>(name.rfind('/'), 1));
    }
    if (!film_.path.empty()) film_.places.push_back({.name = film_.path, .files = {}, .former = former});
}

// The answers are not for the interface.
void KeptPlace::run_later(const char** command) const {
    mpv_.lib().mpv_command_async(mpv_.handle(), ignored_answer, command);
}

void KeptPlace::note_next_film() {
    const std::int64_t number = mpv_.integer("playlist-current-pos");
    note_film(number, mpv_.raw_text(fmt::format("playlist/{}/filename", number).c_str()).value_or(""));
    note_options();
    note_places();
    if (!film_.path.empty()) take_up_torrent_place(film_.path, film_.places.back().files);
    const auto keep = [places = film_.places, is_all_private = media::private_media().all] {
        // A window that has crashed may have left a private place there, with the former one aside.
        finish_deleting_left_places(places_disk_moment);
        std::vector<FormerPlace> former;
        for (const NotedPlace& place : places)
            for (const std::filesystem::path& file : place.files) {
                if (!is_all_private)
                    if (auto found = read_former_place(file)) former.push_back(*std::move(found));
                // A key of the viewer's may have kept one in another private window.
                if (is_all_private && is_unlabelled_place(file) && is_private_elsewhere(file))
                    delete_place(file);
                if (is_all_private || is_set_aside_elsewhere(file)) {
                    set_place_aside(file);
                } else {  // a player may have crashed where everything was private for a while
                    bring_place_back(file, "", false);
                }
            }
        return former;
    };
    auto former = platform::run_with_timeout("kept-place", places_disk_patience, keep);
    if (!former || former->empty()) return;
    const std::scoped_lock lock(film_.places.front().former->mutex);
    film_.places.front().former->places = *std::move(former);
}

void KeptPlace::note_places() {
    for (NotedPlace& place : film_.places) place.files = files_of(place.name);
    windows::note_places(this, film_.places);
}

void KeptPlace::judge_open_film() {
    for (const NotedPlace& place : film_.places) media::note_where_source_lies(place.name);
    for (const std::string& name : {film_.origin, film_.path}) media::note_open_film(name);
    judge_film();
}

void KeptPlace::judge_film() {
    do {
        film_.judged_by = media::private_media();
        film_.is_judged_for_good = media::knows_private_folders();
        judge_places(film_.places);
        note_places();
    } while (film_.judged_by != media::private_media());
}

void KeptPlace::restore() {
    // Only where a script has put another film in its place. Where the viewer has left it already, the list
    // may name it no more, or the next one by its number.
    if (std::string path = mpv_.raw_text("path").value_or(""); path != film_.path)
        note_film(mpv_.integer("playlist-playing-pos"), std::move(path));
    files_.settle_folder(mpv_);
    note_options();
    judge_film();
    const std::string list = mpv_.raw_text("watch-later-options").value_or("");
    const auto kept = split(list, ',');
    film_.starts_in_list = std::ranges::count(kept, "start");
    const auto editions_in_list = std::ranges::count(kept, edition);
    film_.keeps_edition = editions_in_list > 0;
    // Else "start" is the viewer's own, for all films.
    const bool is_for_film = mpv_.flag("option-info/start/set-locally") && mpv_.text("start") != "none";
    const char* command[] = {"write-watch-later-config", nullptr};
    // It may also come from whoever opens the film, and of a private one nothing is to stay.
    if (is_for_film && mpv_.flag("resume-playback") && !film_.is_private())
        mpv_.lib().mpv_command(mpv_.handle(), command);
    // Where the last film had another edition, mpv 0.35 would crash as it keeps the place in one that has
    // none.
    for (std::ptrdiff_t i = 0; i < editions_in_list; ++i) change_kept_options("remove", edition);
}

void KeptPlace::change_kept_options(const char* operation, const char* option) const {
    const char* command[] = {"change-list", "file-local-options/watch-later-options", operation, option,
                             nullptr};
    mpv_.lib().mpv_command(mpv_.handle(), command);
}

void KeptPlace::keep_edition() {
    if (film_.keeps_edition && mpv_.integer("edition-list/count") > 1) change_kept_options("append", edition);
}

void KeptPlace::play_only_track() {
    // One that has no place may never have played with the viewer's options.
    if (!mpv_.flag("option-info/start/set-locally")) return;
    std::vector<const char*> choices_off;
    for (std::int64_t i = mpv_.integer("track-list/count") - 1; i >= 0; --i) {
        const std::string track = fmt::format("track-list/{}/", i);
        const auto type = mpv_.text((track + "type").c_str());
        if (type == "sub" || mpv_.flag((track + "albumart").c_str())) continue;
        const char* choice = type == "audio" ? "file-local-options/aid" : "file-local-options/vid";
        if (mpv_.text(choice) != "no") return;
        choices_off.push_back(choice);
    }
    for (const char* choice : choices_off) {
        const char* command[] = {"set", choice, "auto", nullptr};
        mpv_.lib().mpv_command(mpv_.handle(), command);
    }
}

void KeptPlace::follow_time() {
    const bool has_places = mpv_.flag("save-position-on-quit") && mpv_.flag("resume-playback");
    // mpv keeps no time in what it cannot seek in.
    const bool is_seekable = mpv_.flag("seekable") && !mpv_.flag("partially-seekable");
    if (!has_places || !is_seekable) return;
    auto log = mpv_.create_client("film_end", {MPV_EVENT_LOG_MESSAGE});
    if (!log || mpv_.lib().mpv_request_log_messages((*log)->handle(), "v") < 0) return;
    film_.log = *std::move(log);
    mpv_.lib().mpv_observe_property(mpv_.handle(), place_time_observer, "time-pos", MPV_FORMAT_DOUBLE);
}

void KeptPlace::note_time(const mpv_event_property& time) {
    if (time.format == MPV_FORMAT_DOUBLE) film_.time = *static_cast<double*>(time.data);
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
    run_later(forget);
    for (std::ptrdiff_t i = 0; i < film_.starts_in_list; ++i) run_later(leave_start);
}

void KeptPlace::note_end(const mpv_event_end_file& end) {
    // Not by the reason: another one hides it if the viewer goes on to the next film meanwhile.
    if (end.playlist_insert_num_entries > 0) {
        origins_[end.playlist_insert_id] = film_.path;
        origins_[end.playlist_insert_id + end.playlist_insert_num_entries] = "";
    }
    if (!has_failed_to_open(end)) return;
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
    forget_private_places();
    add_missing_time();
    label_places(film_.places, film_.judged_by.all);
    mpv_.lib().mpv_unobserve_property(mpv_.handle(), place_time_observer);
    film_ = {};
    windows::note_places(this, {});
}

void KeptPlace::note_options() {
    files_.note_folder(mpv_);
    film_.is_named_without_folders |= mpv_.flag(name_option);
}

void KeptPlace::observe_names() const {
    mpv_.lib().mpv_observe_property(mpv_.handle(), place_name_observer, name_option, MPV_FORMAT_FLAG);
}

void KeptPlace::note_names(const mpv_event_property& option) {
    if (option.format != MPV_FORMAT_FLAG || *static_cast<int*>(option.data) == 0) return;
    film_.is_named_without_folders = true;
    note_places();
    judge_noted_places();  // the list of what is private may have changed
}

std::vector<std::filesystem::path> KeptPlace::files_of(const std::string& name) const {
    auto files = files_.find(name, PlaceFiles::Names::with_folders);
    // Perhaps for a part of the film alone.
    if (film_.is_named_without_folders)
        std::ranges::copy(files_.find(name, PlaceFiles::Names::without_folders), std::back_inserter(files));
    return files;
}

NotedPlace KeptPlace::private_place(const std::string& name) const {
    return {.name = name, .files = files_of(name), .is_private = true};
}

void KeptPlace::add_missing_time() {
    const auto log = std::move(film_.log);
    if (!film_.time || !log || film_.is_private() || has_come_to_end(*log)) return;
    ask_places_disk([files = files_of(film_.path), time = *film_.time] {
        for (const std::filesystem::path& file : files) windows::add_missing_time(file, time);
    });
}

void KeptPlace::forget_private_places() {
    if (film_.places.empty()) return;
    // A disk that has been silent since could not say it again.
    if (film_.judged_by != media::private_media() || !film_.is_judged_for_good) judge_film();
    std::vector<NotedPlace> leaving;
    for (const NotedPlace& place : film_.places)
        if (place.is_private == true) leaving.push_back(private_place(place.name));
    delete_places(std::move(leaving));
}

void KeptPlace::leave_last_film() {
    forget_private_places();
    add_missing_time();
    if (!film_.is_private()) return;
    // mpv may hang, and the player end without it: then the next one brings them back.
    if (film_.judged_by.all)
        ask_places_disk([places = film_.places] { set_former_places_aside(places); }, places_disk_moment);
    // mpv has yet to quit, and would keep the place again.
    const char* command[] = {"set", "save-position-on-quit", "no", nullptr};
    run_later(command);
}

void KeptPlace::forget_left_film() const {
    std::vector<NotedPlace> now = film_.places;
    if (film_.judged_by != media::private_media()) judge_places(now);
    std::vector<NotedPlace> leaving;
    for (std::size_t i = 0; i < now.size(); ++i)
        if (film_.places[i].is_private == true && now[i].is_private == true)
            leaving.push_back(private_place(now[i].name));
    delete_places(std::move(leaving));
    label_places(now, film_.judged_by.all);
}

}  // namespace qv::windows
