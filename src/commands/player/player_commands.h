// The player's own commands of the module "mpv": those that no other subsystem has to do with.
#pragma once

#include <string>
#include <vector>

#include "src/commands/registry/commands.h"

namespace qv::commands {

// What this start of the player was asked for. The interface fetches it once.
struct Launch {
    std::vector<std::string> sources;  // files and links to open
    bool fullscreen = false;
};

void add_player_commands(Commands& commands, Launch launch);

}  // namespace qv::commands
