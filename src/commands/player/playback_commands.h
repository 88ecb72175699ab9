// The commands of the module "mpv" that play: the core's start and end, mpv's commands and properties,
// and what is private.
#pragma once

#include <memory>

#include "src/commands/registry/commands.h"
#include "src/windows/playback/player_state.h"

namespace qv::commands {

void add_playback_commands(Commands& commands, const std::shared_ptr<windows::PlayerState>& player);

}  // namespace qv::commands
