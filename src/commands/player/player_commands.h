// The player's own commands of the module "mpv": those that no other subsystem has to do with.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "src/commands/registry/commands.h"
#include "src/windows/playback/player_state.h"

namespace qv::commands {

// What this start of the player was asked for. The interface fetches it once.
struct Launch {
    std::vector<std::string> sources;  // files and links to open
    bool fullscreen = false;
};

void add_player_commands(Commands& commands, Launch launch,
                         const std::shared_ptr<windows::PlayerState>& player);

}  // namespace qv::commands
