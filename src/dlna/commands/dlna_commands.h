// The commands of the module "cast" that concern DLNA renderers.
#pragma once

#include <memory>

#include "src/commands/registry/commands.h"

namespace qv::dlna {

class DlnaState;

void add_dlna_commands(commands::Commands& commands, const std::shared_ptr<DlnaState>& state);

}  // namespace qv::dlna
