// Subtitles beside a film whose names say more than mpv understands: "Film.pt-BR.srt", or "Film.en (2).srt",
// a second download. It finds only "Film.srt" and "Film.en.srt", unless it is to take all files with the
// film's name in theirs. Then "Show 1" has the subtitles of "Show 10", too.
#pragma once

#include "src/windows/mpv/mpv.h"

namespace qv::windows {

// For mpv's hook "on_load". Has mpv take all of them where there are such, and the viewer has not chosen
// otherwise. Does not wait for a silent disk.
void find_tagged_subtitles(const Mpv& mpv);

// For "on_preloaded", before mpv chooses a track. Takes away what belongs to other films, unless the viewer
// has opened it with this one.
void leave_out_other_films_subtitles(const Mpv& mpv);

}  // namespace qv::windows
