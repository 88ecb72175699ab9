#include "src/app/all_commands.h"

#include <functional>
#include <utility>

#include "src/commands/player/audio_output_commands.h"
#include "src/commands/player/file_commands.h"
#include "src/commands/player/guest_commands.h"
#include "src/commands/player/log_commands.h"
#include "src/commands/player/playback_commands.h"
#include "src/commands/player/preview_commands.h"
#include "src/commands/player/restart_command.h"
#include "src/commands/player/statistics_commands.h"
#include "src/commands/player/window_commands.h"
#include "src/dlna/renderer/diagnosis.h"
#include "src/dlna/router/port_mapping.h"
#include "src/dlna/state/dlna_state.h"
#include "src/guests/guest_folder.h"
#include "src/home/folders.h"
#include "src/media/services/media_services.h"
#include "src/plugins/commands/plugin_module.h"
#include "src/plugins/gate/gate.h"
#include "src/system/file_types/own_registration.h"
#include "src/system/import_v1/import_commands.h"
#include "src/system/players/other_players.h"
#include "src/update/commands/announcement_commands.h"
#include "src/update/commands/feedback_commands.h"

namespace qv::app {

namespace {

net::Task<torrent::PortStatus> ask_router(std::shared_ptr<dlna::DlnaState> upnp, std::uint16_t port) {
    dlna::PortMapping mapping = co_await dlna::query_port_mapping(upnp->client(), port);
    co_return torrent::PortStatus{std::move(mapping.state), port, std::move(mapping.detail)};
}

cast::RendererDiagnosis renderer_diagnosis(std::shared_ptr<dlna::DlnaState> renderers) {
    return [renderers = std::move(renderers)](IpAddress device, std::string location,
                                              net::Clock::time_point deadline) {
        return dlna::diagnose_renderer(renderers->client(), device, std::move(location), deadline);
    };
}

// A further window shares the first player's plugins, but not the cache in which that one keeps fingerprints.
void forget_fingerprints(media::MediaServices& services, const std::string& prefix) {
    services.fingerprints.forget_keys_with_prefix(prefix);
    if (!home::guest_dir_env_is_set()) return;
    media::CacheStore store(guests::guest_root_dir().parent_path());
    media::FingerprintCache(store).forget_keys_with_prefix(prefix);
}

}  // namespace

Result<std::vector<host::Module>> all_commands(commands::Launch launch, const Subsystems& subsystems) {
    const auto& player = subsystems.player;
    commands::Commands commands;
    add_audio_output_commands(commands);
    add_file_commands(commands, player, subsystems.media);
    add_log_commands(commands);
    add_player_commands(commands, std::move(launch), player);
    add_guest_commands(commands);
    add_playback_commands(commands, player);
    add_preview_commands(commands, player, subsystems.preview_layer, subsystems.media);
    add_statistics_commands(commands, player);
    add_window_commands(commands, player);
    add_restart_command(commands, subsystems.updates);
    update::add_update_commands(commands, subsystems.updates);
    system::add_file_type_commands(commands);
    system::add_other_player_commands(commands);
    add_thumb_commands(commands, subsystems.media,
                       [player] { return windows::mpv_core_hdr_active(*player); });
    add_poster_commands(commands, subsystems.media);
    add_analysis_commands(commands, subsystems.media);
    torrent::add_torrent_commands(commands, subsystems.torrents);
    torrent::add_folder_commands(commands, subsystems.torrents, guests::guest_root_dir(),
                                 home::guest_dir_env_is_set());
    torrent::add_analysis_commands(commands, subsystems.torrents, subsystems.media);
    torrent::add_network_commands(commands, subsystems.torrents,
                                  std::bind_front(ask_router, subsystems.renderers));
    add_catalog_commands(commands, subsystems.catalog);
    add_announcement_commands(commands, subsystems.announcements);
    add_feedback_commands(commands, subsystems.feedback);
    system::add_import_commands(commands);
    cast::add_receiver_commands(commands, subsystems.casting, renderer_diagnosis(subsystems.renderers));
    dlna::add_dlna_commands(commands, subsystems.renderers);
    cast::add_preparation_commands(commands, subsystems.casting);
    cast::add_airplay_commands(commands, subsystems.casting);
    plugins::add_plugin_commands(commands, subsystems.plugins,
                                 [gate = subsystems.gate, media = subsystems.media](const std::string& id) {
                                     gate->forget_plugin(id);
                                     forget_fingerprints(*media, "plugin://" + id + "/");
                                 });
    plugins::add_gate_commands(commands, subsystems.gate, subsystems.media);
    plugins::add_plugin_api_commands(commands, subsystems.plugins->folders);
    QV_TRY(commands.check_complete());
    return std::move(commands).modules();
}

}  // namespace qv::app
