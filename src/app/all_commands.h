// Everything that the interface can call, with the work of all subsystems in its place.
#pragma once

#include "src/app/subsystems.h"
#include "src/commands/player/player_commands.h"
#include "src/commands/registry/commands.h"

namespace qv::app {

commands::Commands all_commands(commands::Launch launch, const Subsystems& subsystems);

}  // namespace qv::app
