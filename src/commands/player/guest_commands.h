// The commands of the module "mpv" that windows of one player need for each other.
#pragma once

#include "src/commands/registry/commands.h"

namespace qv::commands {

void add_guest_commands(Commands& commands);

}  // namespace qv::commands
