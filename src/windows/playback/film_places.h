// The places that mpv may keep while one film is open: in the film, and in the list and the folders that it
// was taken from.
//
//     const auto places = FilmPlaces::open(folder, {"/films", "/films/night.mkv"});  // before mpv opens it
//     places->begin_loading();  // when mpv has looked for them
//     places->note_open();      // when it plays
//     places->close();          // when mpv keeps no more of them
//
// As long as any of them is private, mpv keeps them apart from the viewer's (place_folder.h). Those stay as
// they were when the film was opened, and only what is hidden by itself loses its place. As soon as nothing
// is private any more, what mpv has kept apart becomes the viewer's. So does the place in a public film of a
// private list when it has ended.
//
// Any thread. What asks a disk waits a moment for it, and then goes on without the caller.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/clock.h"
#include "platform/files.h"
#include "src/media/cache/cache_files.h"
#include "src/media/private_media.h"
#include "src/windows/playback/place_files.h"
#include "src/windows/playback/place_folder.h"

namespace qv::windows {

class FilmPlaces : public std::enable_shared_from_this<FilmPlaces> {
public:
    // The names of the list, of its folders from the innermost on, and of the film. mpv then finds the film's
    // place where it looks next.
    static std::shared_ptr<FilmPlaces> open(std::shared_ptr<PlaceFolder> folder,
                                            std::vector<std::string> names, PlaceNames kind);

    // mpv's "ignore-path-in-watch-later-config" has been switched on.
    void note_names_without_folders();

    // Each judges anew what is private, and asks the disks for it.
    void begin_loading();
    void judge_again();
    // The same at once where everything is private, which no disk needs to tell.
    void hide();
    // Whether the film is. One of a private list may be public, and keeps its place then.
    bool is_private() const;

    void note_open();
    // Adds the time to a place in a public film that mpv has kept without one. May be called again: mpv can
    // hang, and keep a place later than it should.
    void close(std::optional<double> time = std::nullopt);
    // Deletes those in what `filter` picks: they have no label yet (forget_places in place_files.h).
    void forget(const media::SourceFilter& filter) const;

private:
    struct Place {
        std::string name;
        std::vector<std::string> files;  // as mpv names them
        bool is_private = false;
    };

    FilmPlaces(std::shared_ptr<PlaceFolder> folder, std::vector<std::string> names, PlaceNames kind);

    enum class Stage { found, loading, open, closed };

    using Names = std::function<bool(std::string_view)>;

    void find_film();
    void show_places(const std::vector<platform::FolderEntry>& all) const;
    void judge();
    std::vector<bool> judge_names(const Names& are_private) const;
    void follow(const std::vector<bool>& judgement);
    void update_viewers(std::optional<double> time = std::nullopt);
    std::vector<SavedPlace> take_kept_apart() const;

    const std::shared_ptr<PlaceFolder> folder_;
    std::mutex update_;         // locked before the other one
    mutable std::mutex mutex_;  // of all below, and of what `folder_` leads to
    std::vector<Place> places_;
    Stage stage_ = Stage::found;
    bool is_apart_ = false;
    bool has_played_ = false;
    std::vector<SavedPlace> found_;      // the film's, as it was looked up
    bool has_taken_found_ = false;       // mpv, or the player for it: they are not among the viewer's now
    media::PrivateMediaList judged_by_;  // the list of what is private
    bool is_judged_for_good_ = false;    // else a disk of that list was silent
};

// To be called when there is another list of what is private: judges the films that are open in this process.
void judge_open_places();
// For the player's end: waits until the viewer's places are up to date.
void finish_updating_places(platform::Deadline deadline);
// FilmPlaces::forget for all of them.
void forget_open_places(const media::SourceFilter& filter);

}  // namespace qv::windows
