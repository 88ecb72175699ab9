// Everything that the interface can call, with the work of all subsystems in its place.
#pragma once

#include <memory>

#include "src/cast/commands/cast_commands.h"
#include "src/catalog/commands/catalog_commands.h"
#include "src/commands/player/player_commands.h"
#include "src/commands/registry/commands.h"
#include "src/media/commands/media_commands.h"
#include "src/torrent/commands/torrent_commands.h"
#include "src/windows/playback/player_state.h"

namespace qv::app {

commands::Commands all_commands(commands::Launch launch, const std::shared_ptr<windows::PlayerState>& player,
                                const std::shared_ptr<media::MediaServices>& media,
                                const std::shared_ptr<torrent::TorrentModuleState>& torrents,
                                const std::shared_ptr<catalog::CatalogModules>& catalog,
                                const std::shared_ptr<cast::CastState>& casting);

}  // namespace qv::app
