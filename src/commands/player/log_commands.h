// The commands of the module "mpv" that show the logs and turn verbose logging on and off.
#pragma once

#include "src/commands/registry/commands.h"

namespace qv::commands {

void add_log_commands(Commands& commands);

}  // namespace qv::commands
