// The commands "update…" of the module "mpv".
#pragma once

#include <memory>

#include "src/commands/registry/commands.h"

namespace qv::update {

class Updates;

void add_update_commands(commands::Commands& commands, const std::shared_ptr<Updates>& updates);

}  // namespace qv::update
