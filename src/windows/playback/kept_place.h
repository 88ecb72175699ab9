// Keeps the place in a film ("watch later") until mpv has opened the film, and none in a private film.
//
// mpv deletes it as it begins to open the film, and until it goes there it knows it from its option "start"
// alone. So the place is put back at once, and deleted when the film is open. Each core has "start" among
// its "watch-later-options" too, which mpv writes when the viewer quits. But once the film is open, mpv 0.35
// would write it behind the place that the viewer has reached, and it would win.
//
// mpv writes a new place as soon as a film is left. That of a private film is deleted when the film has
// ended. Its option "save-position-on-quit" stays the viewer's and the interface's.
//
// For the thread "mpv-events".
#pragma once

#include "src/windows/mpv/mpv.h"

namespace qv::windows {

// For mpv's hook "on_before_start_file": a core may end before "on_load".
void note_next_film(const Mpv& mpv);

// For "on_load".
void restore_kept_place(const Mpv& mpv);

// For "on_preloaded". The disk may have slept until now, and the film may be made of others.
void judge_film(const Mpv& mpv);

// When the film is open, and mpv goes to the place. Does not wait for mpv.
void release_kept_place(const Mpv& mpv);

// When a film has ended. mpv begins a list with the first film that has a place: for ever, if that film
// cannot be opened. So its place is forgotten then. Does not wait for mpv.
void note_end(const Mpv& mpv, const mpv_event_end_file& end);

// After that, while mpv waits in its hook "on_after_end_file", and before the interface hears of the end: it
// may then show mpv's log, from which private names are taken out only at certain times. What mpv took from a
// private list is private, too. Asks the disk if the list of what is private has changed.
void end_private_film(const Mpv& mpv);

// When the core ends, perhaps with a film. Does not wait for mpv.
void leave_last_film(const Mpv& mpv);

}  // namespace qv::windows
