// When the running copy registers its file types: an installed one by itself, a portable one only when its
// viewer asks. Failures are logged and stop nothing.
#pragma once

#include "src/commands/registry/commands.h"

namespace qv::system {

// For window setup. In an installed copy that is neither portable nor a guest, a thread registers unless
// everything is in place.
void start_file_type_registration_thread();

// For the installer's hooks; they write to the updater log. A portable copy is refreshed when it is fully
// registered, and left alone otherwise.
void register_file_types_from_hook();
void unregister_file_types_from_hook();

// `shellHandlerState` and `shellHandlerSet` of the module "mpv".
void add_file_type_commands(commands::Commands& commands);

}  // namespace qv::system
