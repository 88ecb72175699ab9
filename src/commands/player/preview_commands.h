// The commands that decide what the element "preview" shows.
#pragma once

#include <memory>

#include "src/commands/registry/commands.h"
#include "src/media/services/media_services.h"
#include "src/windows/playback/player_state.h"
#include "src/windows/preview/preview_layer.h"

namespace qv::commands {

void add_preview_commands(Commands& commands, const std::shared_ptr<windows::PlayerState>& player,
                          const std::shared_ptr<windows::PreviewLayer>& layer,
                          const std::shared_ptr<media::MediaServices>& media);

}  // namespace qv::commands
