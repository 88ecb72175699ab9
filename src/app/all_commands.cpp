#include "src/app/all_commands.h"

#include <utility>

#include "src/commands/player/audio_output_commands.h"
#include "src/commands/player/file_commands.h"
#include "src/commands/player/guest_commands.h"
#include "src/commands/player/log_commands.h"
#include "src/commands/player/playback_commands.h"
#include "src/commands/player/statistics_commands.h"
#include "src/commands/player/update_commands.h"
#include "src/commands/player/window_commands.h"
#include "src/guests/guest_folder.h"
#include "src/home/folders.h"
#include "src/media/services/media_services.h"
#include "src/plugins/commands/plugin_module.h"
#include "src/plugins/gate/gate.h"

namespace qv::app {

commands::Commands all_commands(commands::Launch launch, const Subsystems& subsystems) {
    const auto& player = subsystems.player;
    commands::Commands commands;
    add_audio_output_commands(commands);
    add_file_commands(commands, player, subsystems.media);
    add_log_commands(commands);
    add_player_commands(commands, std::move(launch));
    add_guest_commands(commands);
    add_playback_commands(commands, player);
    add_statistics_commands(commands, player);
    add_window_commands(commands, player);
    add_update_commands(commands, player);
    add_thumb_commands(commands, subsystems.media,
                       [player] { return windows::mpv_core_hdr_active(*player); });
    add_poster_commands(commands, subsystems.media);
    add_analysis_commands(commands, subsystems.media);
    torrent::add_torrent_commands(commands, subsystems.torrents);
    torrent::add_folder_commands(commands, subsystems.torrents, guests::guest_root_dir(),
                                 home::guest_dir_env_is_set());
    torrent::add_analysis_commands(commands, subsystems.torrents, subsystems.media);
    torrent::add_network_commands(commands, subsystems.torrents, torrent::PortMappingQuery());
    add_catalog_commands(commands, subsystems.catalog);
    cast::add_receiver_commands(commands, subsystems.casting, cast::RendererDiagnosis());
    cast::add_preparation_commands(commands, subsystems.casting);
    cast::add_airplay_commands(commands, subsystems.casting);
    plugins::add_plugin_commands(commands, subsystems.plugins,
                                 [gate = subsystems.gate, media = subsystems.media](const std::string& id) {
                                     gate->forget_plugin(id);
                                     media->fingerprints.forget_keys_with_prefix("plugin://" + id + "/");
                                 });
    plugins::add_gate_commands(commands, subsystems.gate, subsystems.media);
    plugins::add_plugin_api_commands(commands, subsystems.plugins->folders);
    return commands;
}

}  // namespace qv::app
