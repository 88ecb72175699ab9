// The whole life of the process, from its first step to its exit code.
#pragma once

#include <string>
#include <vector>

namespace qv::app {

// Takes the arguments without the program's own name. Blocks until the interface is closed. The exit codes:
//     0    the interface was closed; or a further window runs in place of this one
//     1    it left work behind that did not end; or a guest window could not take its folder
//     2    the interface could not start; standard error says why
//     any other came from the player that already runs and took the command line over
int run_player_process(std::vector<std::string> arguments);

}  // namespace qv::app
