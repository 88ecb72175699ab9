// What the player does while mpv opens and closes a film.
//
// mpv waits in its hooks until this is done. So a film that does not load cannot be gone, and its name with
// it, before the player has looked at it. And mpv answers questions there; elsewhere one would keep its
// events from the interface for as long as it hangs.
#pragma once

#include "src/windows/playback/core_threads.h"

namespace qv::windows {

// To be called before the core opens a film.
void add_load_hooks(const Mpv& mpv);

// For the thread "mpv-events": does the work of the hook that an MPV_EVENT_HOOK is about, and lets mpv go on.
void run_load_hook(const CoreTask& task, const mpv_event& event);

}  // namespace qv::windows
