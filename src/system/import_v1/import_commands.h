// The commands of the module "importv1", which carry a viewer over from the previous major version.
#pragma once

#include "src/commands/registry/commands.h"

namespace qv::system {

void add_import_commands(commands::Commands& commands);

}  // namespace qv::system
