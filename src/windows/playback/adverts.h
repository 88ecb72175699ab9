// Lists that came with a private film, and lead to a stranger's server: he must not hear of the viewer.
#pragma once

#include "src/windows/mpv/mpv.h"
#include "src/windows/playback/kept_place.h"

namespace qv::windows {

// For mpv's hook "on_before_start_file", before others ask what mpv opens next. Takes that out of the
// playlist, and what comes behind it, if it is a private list that names links and lies among films or songs.
// What the viewer opens by itself stays, and so do the lists of a folder that holds nothing else.
void leave_out_adverts(const Mpv& mpv, const KeptPlace& places);

}  // namespace qv::windows
