// Files that come with a private film: subtitles, sound, covers, what lies with it in an archive, and what a
// list of films names. Any of them may be a list that leads to a stranger's server, who must not hear of the
// viewer: mpv would follow it whatever it is called.
#pragma once

#include <string>

#include "src/windows/mpv/mpv.h"

namespace qv::windows {

// For mpv's hook "on_load": what comes with a private film reaches no server. The viewer's own lists of links
// do.
void keep_from_servers(const Mpv& mpv);

// For "on_preloaded", when all of that is open: from now on the viewer may add subtitles from a link.
void let_viewer_add_links(const Mpv& mpv);

// For a core that opens nothing but this film, before it does.
void keep_core_from_servers(const Mpv& mpv, const std::string& film);

}  // namespace qv::windows
