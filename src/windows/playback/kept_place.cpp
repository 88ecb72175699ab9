#include "src/windows/playback/kept_place.h"

#include <fmt/core.h>

#include <algorithm>
#include <cstddef>
#include <iterator>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include "base/text.h"
#include "base/text_parsing.h"
#include "platform/files.h"
#include "platform/interruptible.h"
#include "platform/log.h"
#include "src/media/cache/moved_films.h"
#include "src/windows/playback/own_observers.h"
#include "src/windows/playback/places_disk.h"

namespace qv::windows {

namespace {

using namespace std::string_view_literals;

constexpr const char* name_option = "ignore-path-in-watch-later-config";
constexpr const char* edition = "edition";

// Tells the films apart while mpv goes from one to the next: it has no number for the one that plays. This
// option is for encoding, and has no other use in a player.
constexpr const char* film_number_option = "of";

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

// A silent disk counts as away.
bool are_all_missing(std::vector<std::string> films) {
    const auto are_missing = [films = std::move(films)] {
        return std::ranges::none_of(films,
                                    [](const std::string& film) { return platform::path_exists(film); });
    };
    return platform::run_with_timeout("kept-place", places_disk_patience, are_missing).value_or(true);
}

bool is_network_away(const OpeningFailure& failure) {
    return is_one_of(failure.cause, "Network is unreachable", "Temporary failure in name resolution");
}

}  // namespace

void KeptPlace::install() const {
    const Result<> installed = folder_->install(mpv_);
    if (!installed)
        platform::log_line("[quorvane mpv] places are not kept apart: {}", installed.error().message());
}

const KeptPlace::Origin& KeptPlace::origin_at(std::int64_t number) const {
    const std::int64_t id = mpv_.integer(fmt::format("playlist/{}/id", number).c_str());
    return std::prev(origins_.upper_bound(id))->second;
}

void KeptPlace::note_film(std::int64_t number, std::string path) {
    if (film_.places) film_.places->close();
    const Origin& origin = origin_at(number);
    film_ = {};
    film_.path = std::move(path);
    film_.number_in_list = number;
    film_.origin = origin.path;
    const bool is_segment = origin.is_refused_film && !is_named_as_list(film_.path);
    // mpv keeps a place in the list that the film was taken from, too, and in each folder that it lies in.
    for (std::string name = film_.origin; !name.empty();) {
        film_.names.push_back(name);
        // An address has no folders, and may be a whole list. mpv takes one slash at a time.
        if (is_address(name) || name == "/" || !name.contains('/')) break;
        name.resize(std::max<std::size_t>(name.rfind('/'), 1));
    }
    if (!film_.path.empty()) film_.names.push_back(film_.path);
    if (film_.names.empty()) return;
    const bool has_folders = !mpv_.flag(name_option);
    film_.places = FilmPlaces::open(
        folder_, film_.names, has_folders ? PlaceNames::with_folders : PlaceNames::perhaps_without_folders,
        is_segment ? PlaceOwner::nobody : PlaceOwner::viewer);
}

void KeptPlace::note_next_film() {
    const std::int64_t number = mpv_.integer("playlist-current-pos");
    std::string path = mpv_.raw_text(fmt::format("playlist/{}/filename", number).c_str()).value_or("");
    folder_->note_choice(mpv_, path);
    note_film(number, std::move(path));
}

void KeptPlace::judge_open_film() const {
    for (const std::string& name : film_.names) media::note_where_source_lies(name);
    for (const std::string& name : {film_.origin, film_.path}) media::note_open_film(name);
    if (film_.places) film_.places->judge_again();
}

void KeptPlace::restore() {
    // Only where a script has put another film in its place. Where the viewer has left it already, the list
    // may name it no more, or the next one by its number.
    if (std::string path = mpv_.raw_text("path").value_or(""); path != film_.path)
        note_film(mpv_.integer("playlist-playing-pos"), std::move(path));
    const bool resumes = mpv_.flag("option-info/start/set-locally") && mpv_.flag("resume-playback");
    film_.has_place = resumes;
    film_.number = ++films_;
    mpv_.set_property(fmt::format("file-local-options/{}", film_number_option), std::to_string(film_.number));
    if (film_.places) film_.places->begin_loading(resumes, mpv_.flag("playback-abort"));
    const std::string list = mpv_.raw_text("watch-later-options").value_or("");
    const auto kept = split(list, ',');
    film_.starts_in_list = std::ranges::count(kept, "start");
    const auto editions_in_list = std::ranges::count(kept, edition);
    film_.keeps_edition = editions_in_list > 0;
    // Else "start" is the viewer's own, for all films.
    const bool is_for_film = resumes && mpv_.text("start") != "none";
    // It may also come from whoever opens the film, and of a private one nothing is to stay.
    if (is_for_film && film_.places && !film_.places->is_apart()) {
        mpv_.command({"write-watch-later-config"});
        film_.places->note_put_back();
    }
    // Where the last film had another edition, mpv 0.35 would crash as it keeps the place in one that has
    // none.
    for (std::ptrdiff_t i = 0; i < editions_in_list; ++i) change_kept_options("remove", edition);
}

void KeptPlace::change_kept_options(const char* operation, const char* option) const {
    mpv_.command({"change-list", "file-local-options/watch-later-options", operation, option});
}

void KeptPlace::keep_edition() {
    if (film_.keeps_edition && mpv_.integer("edition-list/count") > 1) change_kept_options("append", edition);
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
    open_film_ = film_.path;
    if (film_.places) film_.places->note_open();
    // No name where mpv has gone on to the next film, as on a busy machine behind one that ended at once.
    const std::string if_open = fmt::format("${{!{}=={}:!}}", film_number_option, film_.number);
    // Nor where the film had no place, since another window may have kept one meanwhile; where the viewer has
    // left the film by now; and where he has mpv ignore all places.
    const std::string name =
        if_open +
        "${!option-info/start/set-locally==yes:!}${?playback-abort==yes:!}${?resume-playback==no:!}${path}";
    if (!film_.places || !film_.places->is_apart())  // it had a copy there
        mpv_.command_later({"expand-properties", "delete-watch-later-config", name.c_str()});
    const std::string start = if_open + "start";
    for (std::ptrdiff_t i = 0; i < film_.starts_in_list; ++i)
        mpv_.command_later({"expand-properties", "change-list", "file-local-options/watch-later-options",
                            "remove", start.c_str()});
    for (const std::string& link : std::exchange(unreached_, {}))
        mpv_.command_later({"expand-properties", "delete-watch-later-config", link.c_str()});
}

void KeptPlace::note_end(const mpv_event_end_file& end, const OpeningFailure& failure) {
    // Not by the reason: another one hides it if the viewer goes on to the next film meanwhile.
    if (end.playlist_insert_num_entries > 0) {
        origins_[end.playlist_insert_id] = {film_.path, !failure.segment.empty()};
        origins_[end.playlist_insert_id + end.playlist_insert_num_entries] = {};
    }
    if (end.reason == MPV_END_FILE_REASON_EOF && film_.places) film_.places->note_seen();
    // Links that were opened one by one are no list to mpv, and their server may be back tomorrow.
    const bool is_by_itself = film_.origin.empty() && is_address(film_.path);
    if (!has_failed_to_open(end) || is_by_itself || (film_.has_place && is_list_away())) return;
    // This is no film's name where there is no list, or the film has another number in it by now; and where
    // the viewer has mpv ignore all places. mpv logs the text as it stands here, without the name.
    const std::string name = fmt::format(
        "${{?playlist-count==1:!}}${{!playlist/{0}/id=={1}:!}}${{?resume-playback==no:!}}"
        "${{playlist/{0}/filename}}",
        film_.number_in_list, end.playlist_entry_id);
    if (is_network_away(failure)) return unreached_.push_back(name);
    mpv_.command_later({"expand-properties", "delete-watch-later-config", name.c_str()});
}

// Where one film alone is missing, it may be so for good. Asks mpv.
bool KeptPlace::is_list_away() const {
    const std::int64_t count = mpv_.integer("playlist-count");
    std::vector<std::string> films;
    for (std::int64_t i = 0; i < count; ++i) {
        films.push_back(mpv_.raw_text(fmt::format("playlist/{}/filename", i).c_str()).value_or(""));
        if (is_address(films.back())) return false;
    }
    return are_all_missing(std::move(films));
}

void KeptPlace::end_film() {
    note_names();
    if (film_.places) film_.places->end(missing_time());
    mpv_.lib().mpv_unobserve_property(mpv_.handle(), place_time_observer);
    film_ = {};
}

void KeptPlace::observe_names() const {
    mpv_.lib().mpv_observe_property(mpv_.handle(), place_name_observer, name_option, MPV_FORMAT_FLAG);
}

void KeptPlace::note_names(const mpv_event_property& option) const {
    const bool has_no_folders = option.format == MPV_FORMAT_FLAG && *static_cast<int*>(option.data) != 0;
    if (has_no_folders && film_.places) film_.places->note_names_without_folders();
}

void KeptPlace::note_names() const {
    if (film_.places && mpv_.flag(name_option)) film_.places->note_names_without_folders();
}

std::optional<double> KeptPlace::missing_time() {
    const auto log = std::move(film_.log);
    return log && !has_come_to_end(*log) ? film_.time : std::nullopt;
}

void KeptPlace::leave_last_film() {
    film_.time = missing_time();
    if (film_.places) film_.places->close(film_.time);
}

void KeptPlace::add_missing_time() const {
    if (film_.places && film_.time) film_.places->close(film_.time);
}

void KeptPlace::close_left_film() const {
    if (film_.places) film_.places->close();
}

}  // namespace qv::windows
