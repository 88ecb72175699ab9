// The commands of the module "mpv" that tell how its pictures get on, and lines in the log to go with them.
#pragma once

#include <memory>

#include "src/commands/registry/commands.h"
#include "src/windows/playback/player_state.h"

namespace qv::commands {

void add_statistics_commands(Commands& commands, const std::shared_ptr<windows::PlayerState>& player);

}  // namespace qv::commands
