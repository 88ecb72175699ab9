// Everything that the interface can call, with the work of all subsystems in its place.
#pragma once

#include "src/commands/commands.h"
#include "src/commands/player_commands.h"

namespace qv::app {

commands::Commands all_commands(commands::Launch launch);

}  // namespace qv::app
