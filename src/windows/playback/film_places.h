// The places that mpv may keep while one film is open: in the film, and in the list and the folders that it
// was taken from.
//
//     const auto places = FilmPlaces::open(folder, {"/films", "/films/night.mkv"}, PlaceNames::with_folders,
//                                          PlaceOwner::viewer);  // before mpv opens it
//     places->begin_loading(…);                                  // when mpv has looked for them
//     places->note_open();                                       // when it plays
//     places->end(…);                                            // when mpv keeps no more of them
//
// As long as any of them is private, mpv keeps them apart from the viewer's (place_folder.h). What it keeps
// while the film is private is nobody's. In a public film of a private list, links lead it to the viewer's;
// what is found to be public only later, when a disk has answered, is carried over. What is private keeps the
// viewer's place from before, but for what is hidden by itself: that has none for as long as it is.
//
// mpv would wait without end for a silent disk with the viewer's places. So it works apart from them, too,
// where that does not answer as the film is opened.
//
// Any thread. What asks a disk waits a moment for it, and then goes on without the caller.
#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/files.h"
#include "src/media/cache/cache_files.h"
#include "src/media/private_media.h"
#include "src/windows/playback/place_files.h"
#include "src/windows/playback/place_folder.h"

namespace qv::windows {

// Asks mpv whether it is leaving its film.
using AskWhetherLeft = std::function<bool()>;

// For what mpv takes for a film, but is none, nothing is kept.
enum class PlaceOwner { viewer, nobody };

class FilmPlaces : public std::enable_shared_from_this<FilmPlaces> {
public:
    // The names of the list, of its folders from the innermost on, and of the film. mpv then finds the film's
    // place where it looks next.
    static std::shared_ptr<FilmPlaces> open(std::shared_ptr<PlaceFolder> folder,
                                            std::vector<std::string> names, PlaceNames kind,
                                            PlaceOwner owner);
    ~FilmPlaces();

    // mpv's "ignore-path-in-watch-later-config" has been switched on.
    void note_names_without_folders();

    // `has_used_place`: mpv has found the film's place, and not ignored it. `is_left`: it will load no more.
    void begin_loading(bool has_used_place, bool is_left);
    // Where mpv does not work apart, the player has it put the film's place back until it plays.
    bool is_apart() const;
    void note_put_back();
    void note_open();
    // To the end, perhaps before mpv could be told to delete the place that it began at.
    void note_seen();
    // Adds the time to a place in a public film that mpv has kept without one.
    void end(std::optional<double> time);
    // The same where mpv may yet keep a place, later than it should. May be called again.
    void close(std::optional<double> time = std::nullopt);

    // There will be another list of what is private. It does not count for a film that mpv only has to close.
    void close_if_left(const AskWhetherLeft& ask);
    // There is. The first does what no disk needs to be asked for.
    void note_another_list();
    void judge_again();
    // Deletes those in what `filter` picks: they have no label yet (forget_places in place_files.h).
    void forget(const media::SourceFilter& filter);

private:
    struct Place {
        std::string name;
        std::vector<std::string> files;  // as mpv names them
        bool is_private = false;
    };
    enum class Stage { found, loading, open, closed };
    using Names = std::function<bool(std::string_view)>;

    FilmPlaces(std::shared_ptr<PlaceFolder> folder, std::vector<std::string> names, PlaceNames kind,
               PlaceOwner owner);

    void judge();
    std::vector<bool> judge_names(const Names& are_private) const;
    void follow(const std::vector<bool>& judgement);
    void lead_to_public_places() const;
    std::vector<Place> places() const;

    // These wait for the disk, one after another.
    bool ask_disk(void (FilmPlaces::*work)(), std::chrono::milliseconds patience);
    void find();
    void read_found();
    void show_others();
    void update_viewers();
    std::vector<SavedPlace> take_kept();
    void hide(const Place& place);
    void show(const std::string& name);
    void carry_over(const SavedPlace& place);

    const std::shared_ptr<PlaceFolder> folder_;
    const std::filesystem::path apart_;  // where mpv keeps them apart
    const PlaceOwner owner_;

    mutable std::mutex mutex_;  // of these
    std::vector<Place> places_;
    Stage stage_ = Stage::found;
    bool has_played_ = false;
    bool was_left_as_public_ = false;  // before everything was private
    bool waits_for_disk_ = false;      // to find them
    bool is_apart_ = false;
    bool was_apart_ = false;
    bool has_used_found_ = false;        // mpv has read `found_`
    bool may_have_taken_found_ = false;  // … in the viewer's folder, and deleted it there
    bool has_taken_found_ = false;       // it, or the player for it, has
    std::optional<double> time_;         // to add
    media::PrivateMediaList judged_by_;  // the list of what is private
    bool is_judged_for_good_ = false;    // else a disk of that list was silent

    // Only for what waits for the disk.
    std::vector<SavedPlace> found_;                           // the film's, as it was opened
    bool is_found_late_ = false;                              // mpv had begun the film anew by then
    std::vector<std::pair<std::string, SavedPlace>> hidden_;  // what was deleted, with the names
    std::vector<SavedPlace> carried_over_;                    // to the viewer's
};

// To be called before there is another list of what is private, and when there is: judges the films that are
// open in this process.
void close_left_places(const AskWhetherLeft& ask);
void judge_open_places();
// FilmPlaces::forget for all of them.
void forget_open_places(const media::SourceFilter& filter);

}  // namespace qv::windows
