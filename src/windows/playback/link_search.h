// The search for the film behind a web link, which the viewer may leave at any time.
//
// mpv has yt-dlp search. When the viewer leaves the link, mpv kills the one process that it has started, and
// stands still until all others that hold its pipes have ended. yt-dlp may be two: one that has unpacked some
// 100 MB to the temporary folder and would delete them, and one that does the work, for as long as the site
// takes. So mpv starts a script in place of yt-dlp, and two processes stand between them:
//
//     mpv ── a shell           alone holds mpv's pipes, and is what mpv kills
//              └── this program    ends yt-dlp when the shell or the player has ended
//                    └── yt-dlp and what it starts
//
// Other users of the machine can read command lines: the link stands only in the one that mpv gives the
// shell, for some milliseconds. yt-dlp reads it from its standard input.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "src/windows/mpv/mpv.h"

namespace qv::windows {

// Has mpv search in this way when the next film is a link, whichever yt-dlp it would run. To be called in the
// hook "on_before_start_file": in a later one, mpv's own script may still go by the options from before.
void prepare_link_search(const Mpv& mpv);

// Runs yt-dlp and returns the exit code, if this process was started by that script.
std::optional<int> run_link_search(const std::vector<std::string>& arguments);

}  // namespace qv::windows
