#include "src/windows/playback/film_places.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <ranges>
#include <utility>

#include "platform/files.h"
#include "platform/interruptible.h"
#include "platform/locked.h"
#include "platform/threads.h"
#include "src/media/cache/moved_films.h"
#include "src/media/disk_wait.h"
#include "src/media/indirect_sources.h"
#include "src/media/media_source.h"

namespace qv::windows {
namespace {

namespace fs = std::filesystem;

platform::Locked<std::vector<std::weak_ptr<FilmPlaces>>>& open_films() {
    static auto& films = *new platform::Locked<std::vector<std::weak_ptr<FilmPlaces>>>;
    return films;
}

std::vector<std::shared_ptr<FilmPlaces>> films_open_now() {
    return open_films().with([](auto& all) {
        std::vector<std::shared_ptr<FilmPlaces>> films;
        std::erase_if(all, [&](const std::weak_ptr<FilmPlaces>& film) {
            auto now = film.lock();
            const bool has_gone = !now;
            if (now) films.push_back(std::move(now));
            return has_gone;
        });
        return films;
    });
}

// Those that write the viewer's places, which must not be cut short by the player's end.
class Updates {
public:
    void begin() {
        const std::scoped_lock lock(mutex_);
        ++running_;
    }
    void end() {
        const std::scoped_lock lock(mutex_);
        if (--running_ == 0) all_ended_.notify_all();
    }
    void finish(platform::Deadline deadline) {
        std::unique_lock lock(mutex_);
        all_ended_.wait_until(lock, deadline.at(), [this] { return running_ == 0; });
    }

private:
    std::mutex mutex_;
    std::condition_variable all_ended_;
    int running_ = 0;
};

Updates& updates() {
    static auto& all = *new Updates;
    return all;
}

std::vector<fs::path> files_in(const fs::path& folder, const std::vector<std::string>& names) {
    std::vector<fs::path> files;
    for (const std::string& name : names) files.push_back(folder / name);
    return files;
}

// By itself, not since everything is private.
bool is_hidden(const std::string& source) {
    const auto filter = media::forgotten_source_filter(media::private_media());
    return filter && filter(source);
}

bool may_be_list(const std::string& source) {
    return is_address(source) ? media::classify_media_source(source) != media::MediaSourceKind::torrent
                              : platform::is_folder(source) || media::is_list_file(source);
}

// The film may have been moved and hidden while it played.
void forget_if_moved(const std::string& film, const std::vector<fs::path>& files) {
    if (is_address(film) || platform::path_exists(film)) return;
    const auto is_of_hidden_film = media::files_of_moved_films(media::private_media());
    for (const fs::path& file : files)
        if (is_of_hidden_film(file)) delete_place(file);
}

}  // namespace

FilmPlaces::FilmPlaces(std::shared_ptr<PlaceFolder> folder, std::vector<std::string> names, PlaceNames kind)
    : folder_(std::move(folder)) {
    for (std::string& name : names) {
        auto files = place_file_names(name, kind);
        places_.push_back({.name = std::move(name), .files = std::move(files)});
    }
}

std::shared_ptr<FilmPlaces> FilmPlaces::open(std::shared_ptr<PlaceFolder> folder,
                                             std::vector<std::string> names, PlaceNames kind) {
    folder->begin_film();
    const std::shared_ptr<FilmPlaces> film(new FilmPlaces(std::move(folder), std::move(names), kind));
    {
        const std::scoped_lock lock(film->mutex_);
        film->follow(film->judge_names(media::is_private_by_name));
        film->has_taken_found_ = !film->is_apart_;
    }
    open_films().with([&](auto& films) { films.push_back(film); });
    film->find_film();
    return film;
}

// A folder that holds something public is public, and a list counts as private beside a private film: a
// folder goes on with the list that has a place, and there with the film that was taken from it.
std::vector<bool> FilmPlaces::judge_names(const Names& are_private) const {
    std::vector<bool> judgement;
    bool is_last_private = true;
    for (const Place& place : places_) {
        const bool is_film = &place == &places_.back();
        is_last_private = (is_last_private || is_film) && are_private(place.name);
        judgement.push_back(is_last_private);
    }
    if (judgement.back()) judgement.front() = true;
    return judgement;
}

// With `mutex_` held.
void FilmPlaces::follow(const std::vector<bool>& judgement) {
    for (std::size_t i = 0; i < places_.size(); ++i) places_[i].is_private = judgement[i];
    if (stage_ == Stage::closed) return;  // mpv may have opened another film by now
    is_apart_ = std::ranges::count(judgement, true) > 0 && folder_->set_apart();
    if (!is_apart_) folder_->lead_to_viewers();
}

void FilmPlaces::find_film() {
    const auto find = [film = shared_from_this(), viewers = folder_->viewers(),
                       needed = folder_->needed_folder(), is_apart = is_apart_, name = places_.back().name,
                       files = places_.back().files] {
        take_up_torrent_place(name, viewers / files.front());
        std::vector<SavedPlace> found;
        for (const std::string& file : files)
            if (auto place = read_place(viewers / file)) found.push_back(*std::move(place));
        std::vector<platform::FolderEntry> all;
        if (is_apart && may_be_list(name)) all = platform::readable_entries(viewers);
        static_cast<void>(platform::create_folders(needed));
        const std::scoped_lock lock(film->mutex_);
        film->found_ = std::move(found);
        if (is_apart && film->stage_ == Stage::found) film->show_places(all);
        return true;
    };
    // Apart from them mpv finds what is there by then. Else it waits for that disk itself.
    platform::run_with_timeout("kept-place", is_apart_ ? media::film_disk_timeout : places_disk_patience,
                               find);
}

// mpv begins a list with the first film that has a place, and asks for no more than the file. With `mutex_`
// held.
void FilmPlaces::show_places(const std::vector<platform::FolderEntry>& all) const {
    const auto is_own = [this](const std::string& file) {
        return std::ranges::any_of(
            places_, [&](const Place& place) { return std::ranges::count(place.files, file) > 0; });
    };
    for (const SavedPlace& place : found_) write_place(folder_->apart(), place);
    for (const platform::FolderEntry& entry : all)
        if (is_place_file(entry.path) && !is_own(entry.name()))
            static_cast<void>(platform::create_file(folder_->apart() / entry.name(), ""));
}

void FilmPlaces::note_names_without_folders() {
    const std::scoped_lock lock(mutex_);
    for (Place& place : places_)
        place.files = place_file_names(place.name, PlaceNames::perhaps_without_folders);
}

bool FilmPlaces::is_private() const {
    const std::scoped_lock lock(mutex_);
    return places_.back().is_private;
}

void FilmPlaces::hide() {
    const std::scoped_lock lock(mutex_);
    follow(std::vector<bool>(places_.size(), true));
}

void FilmPlaces::begin_loading() {
    {
        const std::scoped_lock lock(mutex_);
        stage_ = Stage::loading;
    }
    judge();
    update_viewers();
}

void FilmPlaces::note_open() {
    const std::scoped_lock lock(mutex_);
    stage_ = Stage::open;
    has_played_ = true;
    has_taken_found_ |= !is_apart_;
}

void FilmPlaces::judge_again() {
    {
        const std::scoped_lock lock(mutex_);
        if (stage_ == Stage::closed) return;  // `folder_` may serve another film by now
    }
    judge();
    update_viewers();
}

void FilmPlaces::judge() {
    for (;;) {
        const media::PrivateMediaList list = media::private_media();
        const bool knows_all = media::knows_private_folders();
        const auto judgement = judge_names(media::is_known_as_private);
        const std::scoped_lock lock(mutex_);
        if (list != media::private_media()) continue;
        follow(judgement);
        judged_by_ = list;
        is_judged_for_good_ = knows_all;
        return;
    }
}

void FilmPlaces::close(std::optional<double> time) {
    std::unique_lock lock(mutex_);
    // A disk that has been silent since could not say it again.
    const bool is_judged = is_judged_for_good_ && judged_by_ == media::private_media();
    lock.unlock();
    if (!is_judged) judge();
    lock.lock();
    stage_ = Stage::closed;
    lock.unlock();
    update_viewers(time);
}

// With `mutex_` held.
std::vector<SavedPlace> FilmPlaces::take_kept_apart() const {
    std::vector<SavedPlace> kept;
    if (places_.back().is_private) return kept;
    for (const Place& place : places_) {
        if (place.is_private) continue;
        for (const std::string& file : place.files) {
            auto saved = read_place(folder_->apart() / file);
            if (!saved) continue;
            static_cast<void>(platform::remove_file(folder_->apart() / file));
            kept.push_back(*std::move(saved));
        }
    }
    return kept;
}

// Has the viewer's places follow the judgement.
void FilmPlaces::update_viewers(std::optional<double> time) {
    const std::scoped_lock turn(update_);  // the player may end as soon as the film is closed
    std::unique_lock lock(mutex_);
    if (stage_ == Stage::found) return;  // mpv has yet to look for the film's place
    const std::vector<SavedPlace> kept = take_kept_apart();
    std::vector<SavedPlace> returning;
    std::vector<SavedPlace> leaving;
    const bool is_film_private = places_.back().is_private;
    if (is_film_private && std::exchange(has_taken_found_, false)) returning = found_;
    // As mpv does with the place in a film that plays.
    if (!is_film_private && has_played_ && !std::exchange(has_taken_found_, true)) leaving = found_;
    const bool is_closed = stage_ == Stage::closed;
    const std::vector<Place> places = places_;
    const fs::path viewers = folder_->viewers();
    lock.unlock();

    const bool are_all_public =
        std::ranges::none_of(places, [](const Place& place) { return place.is_private; });
    if (are_all_public && kept.empty() && leaving.empty() && !is_closed) return;
    const auto update = [=] {
        for (const SavedPlace& place : leaving)
            if (read_place(viewers / place.name) == place) delete_place(viewers / place.name);
        for (const SavedPlace& place : kept) write_place(viewers, place);
        const bool is_film_hidden = is_film_private && is_hidden(places.back().name);
        for (const SavedPlace& place : returning)
            if (!is_film_hidden && !platform::path_exists(viewers / place.name)) write_place(viewers, place);
        if (time && !is_film_private)
            for (const fs::path& file : files_in(viewers, places.back().files)) add_missing_time(file, *time);
        for (const Place& place : places | std::views::reverse) {  // the film first, in case time runs out
            // Not before: the interface may set the list of what is private in several steps.
            const bool must_go = is_closed && place.is_private && is_hidden(place.name);
            for (const std::string& file : place.files) {
                if (must_go) delete_place(viewers / file);
                // Else its label is there, unless it comes back.
                if (!place.is_private || !returning.empty()) label_place(viewers / file, place.name);
            }
        }
        if (is_closed) forget_if_moved(places.back().name, files_in(viewers, places.back().files));
    };
    const bool has_places = !kept.empty() || !returning.empty() || time;
    if (!has_places) return ask_places_disk(update, places_disk_moment);
    updates().begin();
    ask_places_disk([update] {
        update();
        updates().end();
    });
}

void FilmPlaces::forget(const media::SourceFilter& filter) const {
    std::unique_lock lock(mutex_);
    const std::vector<Place> places = places_;
    const fs::path viewers = folder_->viewers();
    lock.unlock();
    for (const Place& place : places)
        if (filter(place.name))
            ask_places_disk(
                [files = files_in(viewers, place.files)] { std::ranges::for_each(files, delete_place); });
}

void finish_updating_places(platform::Deadline deadline) { updates().finish(deadline); }

void judge_open_places() {
    const auto films = films_open_now();
    if (media::private_media().all)
        for (const auto& film : films) film->hide();
    static std::atomic<bool> is_due = false;
    if (films.empty() || is_due.exchange(true)) return;
    const auto judge = [films] {
        is_due = false;
        for (const auto& film : films) film->judge_again();
    };
    if (!platform::start_detached_thread("private-places", judge)) judge();
}

void forget_open_places(const media::SourceFilter& filter) {
    for (const auto& film : films_open_now()) film->forget(filter);
}

}  // namespace qv::windows
