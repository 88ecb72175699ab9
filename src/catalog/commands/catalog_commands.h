// The commands of the modules "catalog" (but for announcements and feedback), "subtitles" and "ytdlp".
// interface/reference/ describes them.
#pragma once

#include <memory>

#include "src/commands/registry/commands.h"

namespace qv::catalog {

struct CatalogModules;

// Every running command keeps `modules` alive.
void add_catalog_commands(commands::Commands& commands, const std::shared_ptr<CatalogModules>& modules);

}  // namespace qv::catalog
