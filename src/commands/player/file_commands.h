// The commands of the module "mpv" that work with the viewer's files: what lies beside a film, fonts, the
// trash, the clipboard and the dialog in which files are chosen.
#pragma once

#include <memory>

#include "src/commands/registry/commands.h"
#include "src/windows/playback/player_state.h"

namespace qv::media {
struct MediaServices;
}

namespace qv::commands {

// The dialog belongs to the player's window. What goes to the trash is forgotten by `media`.
void add_file_commands(Commands& commands, const std::shared_ptr<windows::PlayerState>& player,
                       const std::shared_ptr<media::MediaServices>& media);

}  // namespace qv::commands
