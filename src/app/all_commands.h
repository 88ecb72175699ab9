// Everything that the interface can call, with the work of all subsystems in its place.
#pragma once

#include <vector>

#include "src/app/subsystems.h"
#include "src/commands/player/player_commands.h"
#include "src/commands/registry/commands.h"

namespace qv::app {

// Fails when a command has no work, or work that does not fit its table.
Result<std::vector<host::Module>> all_commands(commands::Launch launch, const Subsystems& subsystems);

}  // namespace qv::app
