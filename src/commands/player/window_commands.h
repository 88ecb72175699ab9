// The commands of the module "mpv" about the window: its place, fullscreen, the morph, the glass and the
// pointer.
#pragma once

#include <memory>

#include "src/commands/registry/commands.h"
#include "src/windows/playback/player_state.h"

namespace qv::commands {

// They need PlayerState::effects, which start-up sets before the interface runs.
void add_window_commands(Commands& commands, const std::shared_ptr<windows::PlayerState>& player);

}  // namespace qv::commands
