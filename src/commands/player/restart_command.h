// The command "restart" of the module "mpv": another run in this one's place, which is the new version when
// an update is ready.
#pragma once

#include <memory>

#include "src/commands/registry/commands.h"

namespace qv::update {
class Updates;
}

namespace qv::commands {

void add_restart_command(Commands& commands, const std::shared_ptr<update::Updates>& updates);

}  // namespace qv::commands
