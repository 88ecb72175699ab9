// mpv's playlist as it was told last, for an interface that has to go on without an mpv that hangs.
//
// Scripts, keys and remote commands change the list at any time. While it is observed as a text, mpv writes
// it out whole after each change, before most of what could make it hang. For 10,000 films that join one by
// one this would take over a minute. So a long list is observed only from a change until mpv has told of it,
// and then not again for ten times as long as that took.
#pragma once

#include <string>

#include "platform/clock.h"
#include "platform/locked.h"
#include "src/windows/playback/core_threads.h"

namespace qv::windows {

// Any thread.
class PlaylistCopy {
public:
    // A JSON text, as mpv's "playlist" is. Empty from `begin_load` on until mpv has told of that film, too.
    std::string text() const { return kept_.get().text; }
    // To be called before and after the interface has mpv load a film.
    void begin_load() { kept_.set({.text = "", .is_loading = true}); }
    void end_load() {
        kept_.with([](Kept& kept) { kept.is_loading = false; });
    }

private:
    friend class PlaylistFollower;
    struct Kept {
        std::string text;
        bool is_loading = false;
        bool is_followed = false;  // every film was loaded before the list began to be observed
    };
    platform::Locked<Kept> kept_;
};

// Keeps PlayerState::playlist up to date. For the thread "mpv-events" alone.
class PlaylistFollower {
public:
    explicit PlaylistFollower(const CoreTask& task);

    // Begins to observe the list if that is due. Else the seconds until then; below 0 if it is not needed.
    double follow();
    // False for an event that concerns others.
    bool take(const mpv_event& event);
    // To be called before no event is taken for a while: mpv would write a long list out with each change.
    void pause();

private:
    const CoreTask& task_;
    bool has_changed_ = false;
    bool is_observed_ = false;
    platform::Deadline rest_ = platform::Clock::now();
};

}  // namespace qv::windows
