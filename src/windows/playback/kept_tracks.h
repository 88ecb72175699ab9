// Which tracks play, where the viewer has chosen some in an earlier film, or the film's kept place names them
// ("watch later").
//
// A film's own place counts first. Else the last choice holds on, as for a series: the track that is like the
// chosen one (film_tracks.h) plays in each film that has it, until the viewer chooses again. And else mpv
// chooses. By itself mpv 0.35 knows tracks by their numbers alone, and forgets a choice as soon as one more
// subtitle lies beside the next episode.
//
// mpv also keeps nothing but numbers with a place, which other tracks have as soon as a file of subtitles
// comes or goes. So the film's tracks are kept with them. mpv writes only its own options there: they stand
// in one that is for encoding, and has no other use in a player.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>

#include "src/windows/mpv/mpv.h"
#include "src/windows/playback/film_tracks.h"

namespace qv::windows {

// For the thread "mpv-events" of one core. Asks mpv.
class KeptTracks {
public:
    explicit KeptTracks(const Mpv& mpv) : mpv_(mpv) {}

    // To be among mpv's "watch-later-options".
    static constexpr const char* tracks_option = "oset-metadata";

    // mpv tells of the film's tracks under `track_list_observer`: the viewer may add some.
    void observe() const;
    void note_tracks(const mpv_event_property& list);

    // For mpv's hook "on_before_start_file", before mpv takes up a place: puts the last film's choice aside.
    void end_film();

    // For "on_load": notes what the place names, or whoever opens the film. mpv may forget it again.
    void take_up_place();

    // For "on_preloaded", when all tracks are there.
    void begin_film();

private:
    struct Choice {
        const char* option;
        const char* type;
        std::optional<std::string> viewers;  // in mpv.conf
        std::string general;                 // "no" while the viewer wants none of that type, else "auto"
        std::optional<FilmTrack> track;      // the viewer's last choice, also behind episodes that lack it
        std::string folder;                  // of the film in which it was made
        std::string own;                     // of the film that opens
        bool is_openers = false;             // … for this film alone
        std::string untouched;  // what it is at the film's end unless the viewer has chosen again

        bool is_subtitle() const { return type == std::string_view("sub"); }
        std::string usual() const { return *viewers == "no" ? "no" : "auto"; }
    };

    void choose(Choice& choice, const std::string& value, const FilmTrack* track) const;
    void take_up_choice(Choice& choice) const;
    std::string value_for_film(Choice& choice) const;
    void keep_tracks() const;
    void play_only_track() const;

    const Mpv& mpv_;
    std::array<Choice, 3> choices_{{{"aid", "audio"}, {"vid", "video"}, {"sid", "sub"}}};
    std::string film_;  // the name of the film that was opened last, without its ending
    std::string folder_;
    FilmTracks tracks_;        // its tracks
    FilmTracks place_tracks_;  // as its place numbers them, if it has one
    bool has_begun_ = false;   // it did, and no folder or film that failed has come since
};

}  // namespace qv::windows
