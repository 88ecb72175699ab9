// The state of every subsystem, and the one place where they are connected to each other.
//
// Making them touches neither disk nor network and starts no thread: each wakes up at its first use.
#pragma once

#include <filesystem>
#include <memory>

#include "src/cast/commands/cast_commands.h"
#include "src/catalog/commands/catalog_commands.h"
#include "src/dlna/commands/dlna_commands.h"
#include "src/home/services.h"
#include "src/media/commands/media_commands.h"
#include "src/plugins/commands/gate_commands.h"
#include "src/plugins/commands/plugin_commands.h"
#include "src/torrent/commands/torrent_commands.h"
#include "src/update/announce/announcements.h"
#include "src/update/commands/update_commands.h"
#include "src/update/feedback/feedback.h"
#include "src/windows/playback/player_state.h"
#include "src/windows/preview/preview_layer.h"

namespace qv::host {
class Partitions;
}

namespace qv::app {

// Each member may use those before it.
struct Subsystems {
    Subsystems(const std::filesystem::path& data_folder, const std::filesystem::path& cache_folder,
               const home::Services& services);

    const std::shared_ptr<windows::PlayerState> player;
    const std::shared_ptr<update::Updates> updates;
    const std::shared_ptr<windows::PreviewLayer> preview_layer;
    const std::shared_ptr<media::MediaServices> media;
    const std::shared_ptr<torrent::TorrentModuleState> torrents;
    const std::shared_ptr<catalog::CatalogModules> catalog;
    const update::Announcements announcements;
    const update::Feedback feedback;
    const std::shared_ptr<cast::CastState> casting;
    const std::shared_ptr<dlna::DlnaState> renderers;
    const std::shared_ptr<host::Partitions> partitions;
    const std::shared_ptr<plugins::PluginModule> plugins;
    const std::shared_ptr<plugins::Gate> gate;
};

}  // namespace qv::app
