#include "src/windows/playback/film_places.h"

#include <algorithm>
#include <atomic>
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
#include "src/windows/playback/places_disk.h"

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

// By itself, not since everything is private.
bool is_hidden(const std::string& source) {
    const auto filter = media::forgotten_source_filter(media::private_media());
    return filter && filter(source);
}

bool may_be_list(const std::string& source) {
    if (is_address(source)) return media::classify_media_source(source) != media::MediaSourceKind::torrent;
    const auto is_list = [source] { return platform::is_folder(source) || media::is_list_file(source); };
    return platform::run_with_timeout("kept-place", places_disk_patience, is_list).value_or(false);
}

// Leaves one that has been kept there since.
void put_back(const fs::path& folder, const SavedPlace& place, const std::string& film) {
    if (restore_place(folder, place)) label_place(folder / place.name, film);
}

// The film may have been moved and hidden while it played.
void forget_if_moved(const std::string& film, const fs::path& folder, const std::vector<std::string>& files) {
    if (is_address(film) || !media::has_gone(film)) return;
    const auto is_of_hidden_film = media::files_of_moved_films(media::private_media());
    for (const std::string& file : files)
        if (is_of_hidden_film(folder / file)) delete_place(folder / file);
}

}  // namespace

FilmPlaces::FilmPlaces(std::shared_ptr<PlaceFolder> folder, std::vector<std::string> names, PlaceNames kind,
                       PlaceOwner owner)
    : folder_(std::move(folder)), apart_(folder_->begin_film()), owner_(owner) {
    for (std::string& name : names) {
        auto files = place_file_names(name, kind);
        places_.push_back({.name = std::move(name), .files = std::move(files)});
    }
}

FilmPlaces::~FilmPlaces() { folder_->end_film(apart_); }

std::shared_ptr<FilmPlaces> FilmPlaces::open(std::shared_ptr<PlaceFolder> folder,
                                             std::vector<std::string> names, PlaceNames kind,
                                             PlaceOwner owner) {
    const std::shared_ptr<FilmPlaces> film(new FilmPlaces(std::move(folder), std::move(names), kind, owner));
    {
        const std::scoped_lock lock(film->mutex_);
        film->follow(film->judge_names(media::is_private_by_name));
        film->waits_for_disk_ = true;
    }
    open_films().with([&](auto& films) { films.push_back(film); });
    if (film->ask_disk(&FilmPlaces::find, places_disk_patience)) return film;
    {
        const std::scoped_lock lock(film->mutex_);
        film->may_have_taken_found_ = false;
        film->follow(film->judge_names(media::is_private_by_name));
    }
    // mpv finds what is there by then.
    if (!is_places_disk_silent() && !ask_places_disk_in_turn([] {}, media::film_disk_timeout))
        film->folder_->report_silence();
    return film;
}

// --- What is private ------------------------------------------------------------------------------

// A folder that holds something public is public, and a list counts as private beside a private film: a
// folder goes on with the list that has a place, and there with the film that was taken from it.
std::vector<bool> FilmPlaces::judge_names(const Names& are_private) const {
    if (owner_ == PlaceOwner::nobody) return std::vector<bool>(places_.size(), true);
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
    const bool is_closed = stage_ == Stage::closed;
    for (std::size_t i = 0; i < places_.size(); ++i)  // what was left as private stays so
        places_[i].is_private = judgement[i] || (is_closed && places_[i].is_private);
    if (is_closed) return;
    is_apart_ = (waits_for_disk_ || std::ranges::count(judgement, true) > 0) && folder_->set_apart(apart_);
    was_apart_ |= is_apart_;
    if (is_apart_) return lead_to_public_places();
    folder_->lead_to_viewers(apart_);
    may_have_taken_found_ |= stage_ == Stage::found;
}

// With `mutex_` held. In a public film mpv keeps places through these, so that none is lost in a crash.
void FilmPlaces::lead_to_public_places() const {
    // mpv may wait for no disk until it has found the film's place.
    if (stage_ == Stage::found || waits_for_disk_) return;
    const fs::path folder = folder_->kept_by(apart_);
    for (const Place& place : places_) {
        const bool is_public = !place.is_private && !places_.back().is_private;
        for (const std::string& file : place.files) {
            const fs::path viewers = folder_->viewers() / file;
            if (is_public) {
                static_cast<void>(platform::link_path(viewers, folder / file));
            } else if (platform::read_link(folder / file) == viewers) {
                static_cast<void>(platform::remove_file(folder / file));
            }
        }
    }
}

void FilmPlaces::judge() {
    for (;;) {
        const media::PrivateMediaList list = media::private_media();
        const bool knows_all = media::knows_private_folders();
        const auto judgement = judge_names([](std::string_view name) {
            return media::is_known_as_private(name, media::UnseenFolders::hold_nothing);
        });
        const std::scoped_lock lock(mutex_);
        if (list != media::private_media()) continue;
        follow(judgement);
        judged_by_ = list;
        is_judged_for_good_ = knows_all;
        return;
    }
}

// mpv has kept the film's place by then, and may do so again until its disk answers.
void FilmPlaces::close_if_left(const AskWhetherLeft& ask) {
    std::unique_lock lock(mutex_);
    if (stage_ != Stage::loading && stage_ != Stage::open) return;
    const bool is_private = places_.back().is_private;
    lock.unlock();
    const bool is_left = ask();
    lock.lock();
    if (!is_left) return;
    stage_ = Stage::closed;
    was_left_as_public_ = !is_private;
}

void FilmPlaces::note_another_list() {
    const std::scoped_lock lock(mutex_);
    if (places_.back().is_private && stage_ >= Stage::loading)
        for (const Place& place : places_)
            for (const std::string& file : place.files)
                static_cast<void>(platform::remove_file(folder_->kept_by(apart_) / file));
    if (media::private_media().all) follow(std::vector<bool>(places_.size(), true));
}

void FilmPlaces::judge_again() {
    judge();
    ask_disk(&FilmPlaces::update_viewers, places_disk_moment);
}

bool FilmPlaces::is_apart() const {
    const std::scoped_lock lock(mutex_);
    return is_apart_;
}

// --- How far the film has come --------------------------------------------------------------------

void FilmPlaces::note_names_without_folders() {
    const std::scoped_lock lock(mutex_);
    for (Place& place : places_)
        place.files = place_file_names(place.name, PlaceNames::perhaps_without_folders);
}

void FilmPlaces::begin_loading(bool has_used_place, bool is_left) {
    {
        const std::scoped_lock lock(mutex_);
        stage_ = is_left ? Stage::closed : Stage::loading;
        if (is_left && was_apart_)  // it may have been private until just now
            for (Place& place : places_) place.is_private = true;
        has_used_found_ = has_used_place;
        has_taken_found_ = has_used_place && may_have_taken_found_;
        if (is_apart_) lead_to_public_places();
    }
    judge_again();
}

void FilmPlaces::note_put_back() { ask_disk(&FilmPlaces::read_found, places_disk_patience); }

void FilmPlaces::note_open() {
    std::unique_lock lock(mutex_);
    stage_ = std::max(stage_, Stage::open);
    has_played_ = true;
    has_taken_found_ |= has_used_found_ && !is_apart_;
    if (!is_apart_) return;
    lock.unlock();
    ask_disk(&FilmPlaces::update_viewers, {});
    ask_disk(&FilmPlaces::show_others, {});  // for a list that is opened next
}

void FilmPlaces::note_seen() {
    const std::scoped_lock lock(mutex_);
    if (!is_apart_) has_taken_found_ = false;
}

void FilmPlaces::end(std::optional<double> time) {
    close(time);
    folder_->lead_to_viewers(apart_);
}

void FilmPlaces::close(std::optional<double> time) {
    std::unique_lock lock(mutex_);
    // A disk that has been silent since could not say it again.
    const bool is_judged = is_judged_for_good_ && judged_by_ == media::private_media();
    lock.unlock();
    if (!is_judged) judge();
    lock.lock();
    stage_ = Stage::closed;
    if (time) time_ = time;  // else an earlier one may still wait for the disk
    const bool has_places = time || was_apart_;
    lock.unlock();
    ask_disk(&FilmPlaces::update_viewers, has_places ? places_disk_patience : places_disk_moment);
}

// --- On the disk ----------------------------------------------------------------------------------

bool FilmPlaces::ask_disk(void (FilmPlaces::*work)(), std::chrono::milliseconds patience) {
    std::unique_lock lock(mutex_);
    const auto unfinished = time_ || was_apart_ ? std::make_shared<PlacesWork>() : nullptr;
    lock.unlock();
    // `unfinished` goes last: the film's own folder is deleted by then.
    return ask_places_disk_in_turn([unfinished, film = shared_from_this(), work] { ((*film).*work)(); },
                                   patience);
}

std::vector<FilmPlaces::Place> FilmPlaces::places() const {
    const std::scoped_lock lock(mutex_);
    return places_;
}

void FilmPlaces::find() {
    const fs::path viewers = folder_->viewers();
    static_cast<void>(platform::create_folders(viewers));  // mpv makes none behind a link
    const Place film = places().back();
    take_up_torrent_place(film.name, viewers / film.files.front());
    read_found();
    if (is_apart() && may_be_list(film.name)) show_others();
    const std::scoped_lock lock(mutex_);
    waits_for_disk_ = false;
    is_found_late_ = stage_ != Stage::found;
    if (!is_apart_ || stage_ != Stage::found) return;
    for (const SavedPlace& place : found_) write_place(apart_, place);
}

void FilmPlaces::read_found() {
    std::vector<SavedPlace> found;
    const Place film = places().back();
    for (const std::string& file : film.files)
        if (auto place = read_place(folder_->viewers() / file)) found.push_back(*std::move(place));
    const std::scoped_lock lock(mutex_);
    if (stage_ < Stage::open || waits_for_disk_) found_ = std::move(found);  // else the disk was too late
}

// mpv begins a list with the first film that has a place, and asks for no more than the file.
void FilmPlaces::show_others() {
    const auto all = platform::readable_entries(folder_->viewers());
    const std::scoped_lock lock(mutex_);
    const auto is_own = [this](const std::string& file) {
        return std::ranges::any_of(
            places_, [&](const Place& place) { return std::ranges::count(place.files, file) > 0; });
    };
    for (const platform::FolderEntry& entry : all)
        if (is_place_file(entry.path) && !is_own(entry.name()))
            static_cast<void>(platform::create_file(apart_ / entry.name(), ""));
}

// What mpv has kept apart and is the viewer's: nobody knew yet that the film is public.
std::vector<SavedPlace> FilmPlaces::take_kept() {
    const std::scoped_lock lock(mutex_);
    std::vector<SavedPlace> kept;
    if (places_.back().is_private) return kept;
    const fs::path folder = folder_->kept_by(apart_);
    for (const Place& place : places_) {
        for (const std::string& file : place.files) {
            if (place.is_private || !platform::read_link(folder / file).empty()) continue;
            auto saved = read_place(folder / file);
            if (!saved) continue;
            static_cast<void>(platform::remove_file(folder / file));
            kept.push_back(*std::move(saved));
        }
    }
    if (is_apart_) lead_to_public_places();
    return kept;
}

// Has the viewer's places follow the judgement and the film.
void FilmPlaces::update_viewers() {
    const std::vector<Place> places = this->places();
    const Place& film = places.back();
    const fs::path viewers = folder_->viewers();
    std::vector<std::string> hidden;
    for (const Place& place : places)
        if (place.is_private && is_hidden(place.name)) hidden.push_back(place.name);
    const auto must_go = [&](const std::string& name) { return std::ranges::count(hidden, name) > 0; };

    std::unique_lock lock(mutex_);
    if (stage_ == Stage::found) return;  // mpv has yet to look for the film's place
    const bool is_closed = stage_ == Stage::closed;
    const bool is_found_missed =
        film.is_private && !must_go(film.name) && std::exchange(has_taken_found_, false);
    const bool is_found_old = has_played_ && has_used_found_ && !film.is_private && !has_taken_found_;
    has_taken_found_ |= is_found_old;
    const auto time = std::exchange(time_, std::nullopt);
    const bool is_viewers = !film.is_private || (was_left_as_public_ && !must_go(film.name));
    lock.unlock();

    for (const Place& place : places | std::views::reverse) {  // the film first, in case time runs out
        if (must_go(place.name)) {
            hide(place);
        } else {
            show(place.name);
        }
    }
    if (is_found_missed)
        for (const SavedPlace& place : found_) put_back(viewers, place, film.name);
    // As mpv does with the place in a film that plays.
    if (is_found_old)
        for (const SavedPlace& place : found_)
            if (read_place(viewers / place.name) == place) delete_place(viewers / place.name);
    // If the film has become public since `places` was read, the next update does this: it first deletes the
    // place that the film had before.
    if (!film.is_private)
        for (const SavedPlace& place : take_kept()) carry_over(place);
    if (time && is_viewers)
        for (const std::string& file : film.files) add_missing_time(viewers / file, *time);
    if (!is_closed) return;
    if (is_found_late_ && !film.is_private)
        for (const SavedPlace& place : found_)
            if (const auto now = read_place(viewers / place.name); now && time_in(*now) < time_in(place))
                write_place(viewers, place);
    // Not in turn: the film's own disk may be silent, and the next film waits for its place.
    const auto unfinished = std::make_shared<PlacesWork>();
    const auto tidy_up = [places, viewers, unfinished] {
        for (const Place& place : places | std::views::reverse)
            if (!place.is_private)
                for (const std::string& file : place.files) label_place(viewers / file, place.name);
        forget_if_moved(places.back().name, viewers, places.back().files);
    };
    ask_places_disk(tidy_up, {});
}

void FilmPlaces::hide(const Place& place) {
    for (const std::string& file : place.files) {
        auto saved = read_place(folder_->viewers() / file);
        if (saved && delete_place(folder_->viewers() / file))
            hidden_.emplace_back(place.name, *std::move(saved));
    }
}

// The interface may set the list of what is private in several steps.
void FilmPlaces::show(const std::string& name) {
    std::erase_if(hidden_, [&](const auto& hidden) {
        if (hidden.first == name) put_back(folder_->viewers(), hidden.second, name);
        return hidden.first == name;
    });
}

// Unless another window has kept one since.
void FilmPlaces::carry_over(const SavedPlace& place) {
    const auto now = read_place(folder_->viewers() / place.name);
    const auto is_known = [&](const auto& places) { return std::ranges::count(places, *now) > 0; };
    if (now && !is_known(carried_over_) && !is_known(found_)) return;
    write_place(folder_->viewers(), place);
    carried_over_.push_back(place);
}

void FilmPlaces::forget(const media::SourceFilter& filter) {
    const auto forget = [film = shared_from_this(), filter] {
        const std::vector<Place> places = film->places();
        for (const Place& place : places) {
            if (!filter(place.name)) continue;
            for (const std::string& file : place.files) delete_place(film->folder_->viewers() / file);
            std::erase_if(film->hidden_, [&](const auto& hidden) { return hidden.first == place.name; });
            if (&place == &places.back()) film->found_.clear();
        }
    };
    ask_places_disk_in_turn(forget, places_disk_patience);
}

void close_left_places(const AskWhetherLeft& ask) {
    for (const auto& film : films_open_now()) film->close_if_left(ask);
}

void judge_open_places() {
    for (const auto& film : films_open_now()) film->note_another_list();
    static std::atomic<bool> is_due = false;
    if (films_open_now().empty() || is_due.exchange(true)) return;
    const auto judge = [] {
        is_due = false;
        for (const auto& film : films_open_now()) film->judge_again();
    };
    if (!platform::start_detached_thread("private-places", judge)) judge();
}

void forget_open_places(const media::SourceFilter& filter) {
    for (const auto& film : films_open_now()) film->forget(filter);
}

}  // namespace qv::windows
