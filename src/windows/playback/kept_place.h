// Keeps the place in a film ("watch later") until mpv has opened the film, and none in a private film.
//
// mpv deletes it as it begins to open the film, and until it goes there it knows it from its option "start"
// alone. So the place is put back at once, and deleted when the film is open. Each core has "start" among
// its "watch-later-options" too, which mpv writes when the viewer quits. But once the film is open, mpv 0.35
// would write it behind the place that the viewer has reached, and it would win.
//
// mpv writes a new place as soon as a film is left; those in private films it keeps apart (film_places.h).
// Its option "save-position-on-quit" stays the viewer's and the interface's.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "src/windows/mpv/mpv.h"
#include "src/windows/playback/film_places.h"
#include "src/windows/playback/opening_errors.h"
#include "src/windows/playback/place_folder.h"

namespace qv::windows {

// For the thread "mpv-events" of one core, and then for whoever ends the core. Does not wait for mpv but
// where it says so.
class KeptPlace {
public:
    explicit KeptPlace(const Mpv& mpv) : mpv_(mpv) {}
    KeptPlace(const KeptPlace&) = delete;
    KeptPlace& operator=(const KeptPlace&) = delete;

    // Before mpv is told of any film. Asks mpv.
    void install() const;

    // For mpv's hook "on_before_start_file": a core may end before "on_load". Asks mpv.
    void note_next_film();

    // For "on_load". Asks mpv.
    void restore();

    // For "on_preloaded". The disk may have slept until now, and the film may be made of others.
    void judge_open_film() const;

    // For "on_preloaded". Has mpv keep the film's edition with its place, if it has several. Asks mpv.
    void keep_edition();

    // For "on_preloaded". mpv forgets how far a film has come before it has closed it, which takes as long as
    // its disk. Who opens yet another one meanwhile, or quits, has mpv keep the place again, without a time:
    // the last one that was noted is added then, unless the film had come to its end.
    void follow_time();
    // For what mpv tells under `place_time_observer`.
    void note_time(const mpv_event_property& time);

    // When the film is open, and mpv goes to the place.
    void release();

    // The path or link of what was opened last.
    const std::string& film() const { return film_.path; }
    // The folder or list that mpv took an entry of its playlist from, or nothing. Asks mpv.
    std::string origin_of(std::int64_t number) const { return origin_at(number).path; }
    // Whether the last film that was open is opened once more.
    bool is_reopened() const { return film_.path == open_film_; }

    // When a film has ended. mpv begins a list with the first film that has a place: for ever, if that film
    // cannot be opened. So its place is forgotten then, unless the disk with the whole list is away. Without
    // a network, that of a link is forgotten only once another film opens.
    void note_end(const mpv_event_end_file& end, const OpeningFailure& failure);

    // For "on_after_end_file": from here on mpv keeps no place in the film. Asks mpv.
    void end_film();

    // A core that ends, perhaps with a film, calls these four in their order. First when its thread
    // "mpv-events" ends: mpv may still hang, or obey a key of the viewer's that keeps the place.
    void leave_last_film();
    // Right before mpv is destroyed, as such a key may have changed how the place is named. Asks mpv.
    void note_names() const;
    // Then, as mpv may have kept the place once more while it was told to quit.
    void add_missing_time() const;
    // When mpv has gone, perhaps hours later: takes care of what it has kept until then.
    void close_left_film() const;

    // mpv tells of its option "ignore-path-in-watch-later-config" under `place_name_observer`: a key may
    // change it.
    void observe_names() const;
    void note_names(const mpv_event_property& option) const;

private:
    // What mpv opened last, or is about to open.
    struct Film {
        std::string path;
        std::int64_t number = 0;  // among all that the core has opened
        std::int64_t number_in_list = 0;
        std::string origin;                  // the list that mpv took it from
        std::vector<std::string> names;      // of all that has a place with it (film_places.h)
        std::shared_ptr<FilmPlaces> places;  // nothing where no film is open
        std::optional<double> time;          // if mpv is to keep it
        std::unique_ptr<Mpv> log;            // mpv's, to see there whether the film came to its end
        // How often "start" stands among the "watch-later-options": the viewer may have added it, too.
        std::ptrdiff_t starts_in_list = 0;
        bool has_place = false;
        bool keeps_edition = false;  // "edition" stands there
    };
    // What mpv takes for a list. It does so with an HLS film whose segments are refused, and would keep how
    // far it has come among them in place of the place in the film.
    struct Origin {
        std::string path;
        bool is_refused_film = false;
    };

    const Origin& origin_at(std::int64_t number) const;
    void note_film(std::int64_t number, std::string path);
    std::optional<double> missing_time();
    bool is_list_away() const;
    void change_kept_options(const char* operation, const char* option) const;

    const Mpv& mpv_;
    Film film_;
    std::int64_t films_ = 0;              // that this core has opened
    std::string open_film_;               // the last one that was
    std::vector<std::string> unreached_;  // links in lists, without a network, as texts for mpv
    const std::shared_ptr<PlaceFolder> folder_ = std::make_shared<PlaceFolder>();
    // By the ids of their first films; with an empty path where one ends.
    std::map<std::int64_t, Origin> origins_{{0, {}}};
};

}  // namespace qv::windows
