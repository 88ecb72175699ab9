// The commands of the module "mpv" that put another run in this one's place.
#pragma once

#include <memory>

#include "src/commands/registry/commands.h"
#include "src/windows/playback/player_state.h"

namespace qv::commands {

void add_update_commands(Commands& commands, const std::shared_ptr<windows::PlayerState>& player);

}  // namespace qv::commands
