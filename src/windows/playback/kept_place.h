// Keeps the place in a film ("watch later") until mpv has opened the film.
//
// mpv deletes it as it begins to open the film, and until it goes there it knows it from its option "start"
// alone. So the place is put back at once, and deleted when the film is open. Each core has "start" among
// its "watch-later-options" too, which mpv writes when the viewer quits. But once the film is open, mpv 0.35
// would write it behind the place that the viewer has reached, and it would win.
//
// For the thread "mpv-events".
#pragma once

#include <cstdint>

#include "src/windows/mpv/mpv.h"
#include "src/windows/playback/core_threads.h"
#include "src/windows/playback/picture_control.h"

namespace qv::windows {

// For mpv's hook "on_before_start_file", in which mpv still does what was decided for the last film. Nothing
// is decided for that one any more, so none of it reaches the next one.
void let_last_film_go(const Mpv& mpv);

// For "on_load". A private film, or one that mpv took from a private list, keeps no place, and gets a new one
// only by a command such as "quit-watch-later".
void restore_kept_place(const Mpv& mpv);

// For "on_preloaded". A film whose disk was slow to wake up counted as private until now.
void withhold_new_place(const Mpv& mpv);

// When what is private has changed. mpv answers with an event under this number, for which the other does the
// same as withhold_new_place. The interface may leave a film as soon as it has hidden it, so the first, which
// any thread may call, waits for the other; but only for a moment, since mpv may hang.
void announce_privacy(PlayerState& player);
inline constexpr std::uint64_t privacy_observer = picture_control_observer - 3;  // after the playlist's
void follow_privacy(const CoreTask& task);

// When a film has ended. mpv begins a list with the first film that has a place: for ever, if that film
// cannot be opened. So its place is forgotten then. Does not wait for mpv.
void note_end(const Mpv& mpv, const mpv_event_end_file& end);

// When the film is open, and mpv goes to the place. Does not wait for mpv.
void release_kept_place(const Mpv& mpv);

}  // namespace qv::windows
