// What the viewer asked for on the command line:  quorvane2 [--fullscreen | --fs | -f] [FILE or LINK …]
//
// Both take the arguments without the program's own name.
#pragma once

#include <span>
#include <string>
#include <vector>

namespace qv::app {

// The files and links to open, in order. A file is named by its full path, links resolved, also when the
// argument is its address (but by its address when the path is not UTF-8), and whether it exists or not; a
// link is a magnet link or anything else with "://" in it. The rest is left out: switches, and links of the
// program's own scheme "quorvane2:".
std::vector<std::string> start_sources(std::span<const std::string> arguments);

bool fullscreen_requested_on_command_line(std::span<const std::string> arguments);

}  // namespace qv::app
