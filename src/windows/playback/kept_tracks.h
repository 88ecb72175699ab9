// The tracks that mpv keeps with the place in a film ("watch later").
//
// It keeps their numbers. Those that the viewer chooses by key hold for the next film, too, if that has the
// same tracks, as in a series. But mpv 0.35 carries the numbers from a place into every film: one with fewer
// tracks would play without sound.
#pragma once

#include <array>
#include <string>

#include "src/windows/mpv/mpv.h"

namespace qv::windows {

// For the thread "mpv-events" of one core. Asks mpv.
class KeptTracks {
public:
    explicit KeptTracks(const Mpv& mpv) : mpv_(mpv) {}

    // For mpv's hook "on_before_start_file", before mpv takes up a place. Puts the numbers from the last one
    // aside.
    void end_film();

    // For "on_preloaded". Takes them up again if this film has the same tracks. Where the track has gone that
    // its own place names, as with subtitles that the viewer had added, mpv chooses as for a new film. And
    // where the only track was off as the place was kept, it would never play again.
    void begin_film();

private:
    struct Choice {
        const char* option;
        const char* type;
        std::string number;  // from a place, if any …
        std::string tracks;  // … and those of the film that it belongs to
        std::string former;  // what holds for others
    };

    std::string tracks_of_film() const;
    void play_only_track() const;

    const Mpv& mpv_;
    std::array<Choice, 3> choices_{{{"aid", "audio"}, {"vid", "video"}, {"sid", "sub"}}};
};

}  // namespace qv::windows
