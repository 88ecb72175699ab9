// Subtitles beside a film whose names say more than mpv understands: "Film.pt-BR.srt", or "Film.en (2).srt",
// a second download. mpv finds only "Film.srt" and "Film.en.srt".
#pragma once

#include "src/windows/mpv/mpv.h"

namespace qv::windows {

// For mpv's hook "on_preloaded". Adds them behind the film's other tracks. mpv then chooses among all as if
// it had found them. Does not wait for a silent disk.
void add_tagged_subtitles(const Mpv& mpv);

}  // namespace qv::windows
