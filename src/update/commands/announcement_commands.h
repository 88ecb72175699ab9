// announceCached, announceFetch and announceMedia of the module "catalog".
#pragma once

#include "src/commands/registry/commands.h"
#include "src/update/announce/announcements.h"

namespace qv::update {

void add_announcement_commands(commands::Commands& commands, const Announcements& announcements);

}  // namespace qv::update
