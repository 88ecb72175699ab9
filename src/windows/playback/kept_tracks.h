// Which tracks play, where the viewer has chosen some in an earlier film, or the film's kept place names them
// ("watch later"). mpv knows them by their numbers.
//
// A film's own place counts first. Else the last choice holds on, as for a series, if this film has the same
// tracks of that type up to the chosen one. And else mpv chooses. By itself mpv 0.35 carries the numbers from
// a place into every film, which plays without sound if it has fewer tracks, and forgets those that were
// chosen by key as soon as one more subtitle lies beside the next episode.
#pragma once

#include <array>
#include <optional>
#include <string>

#include "src/windows/mpv/mpv.h"

namespace qv::windows {

// For the thread "mpv-events" of one core. Asks mpv.
class KeptTracks {
public:
    explicit KeptTracks(const Mpv& mpv) : mpv_(mpv) {}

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
        std::string last;                    // the number from the film before, if any …
        std::string tracks;                  // … and its tracks up to that
        std::string own;                     // of the film that opens
        bool is_off_for_film = false;
    };

    void begin_film(Choice& choice) const;
    std::string tracks_until(const std::string& number, const Choice& choice) const;
    void play_only_track() const;

    const Mpv& mpv_;
    std::array<Choice, 3> choices_{{{"aid", "audio"}, {"vid", "video"}, {"sid", "sub"}}};
    std::string tracks_;      // of the film that was opened last, as mpv tells them
    bool has_begun_ = false;  // it did, and no folder or film that failed has come since
};

}  // namespace qv::windows
