#include "src/app/subsystems.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "platform/environment.h"
#include "src/cast/state/cast_state.h"
#include "src/catalog/commands/catalog_modules.h"
#include "src/commands/player/log_privacy.h"
#include "src/dlna/state/dlna_state.h"
#include "src/guests/guest_folder.h"
#include "src/home/folders.h"
#include "src/home/logs/mpv_log.h"
#include "src/home/switches.h"
#include "src/media/fonts/subtitle_fonts.h"
#include "src/media/private_media.h"
#include "src/media/services/media_services.h"
#include "src/plugins/commands/plugin_module.h"
#include "src/plugins/gate/gate.h"
#include "src/torrent/dirs/film_names.h"
#include "src/torrent/dirs/roots.h"
#include "src/torrent/http/file_request.h"
#include "src/update/state/updates.h"
#include "src/windows/playback/film_places.h"
#include "src/windows/playback/place_files.h"
#include "src/windows/playback/place_folder.h"
#include "src/windows/preview/preview_player.h"
#include "src/windows/render/render_thread.h"

namespace qv::app {

namespace {

namespace fs = std::filesystem;

std::shared_ptr<windows::PlayerState> make_player() {
    auto player = windows::new_player_state(
        windows::libmpv_path(), home::switch_is_on("QVUI_MUTE"),
        windows::output_route_of(platform::environment_text("QVUI_ROUTE").value_or("")));
    player->threads.render = windows::run_render_thread;
    player->fonts_folder = media::subtitle_fonts_path();
    return player;
}

std::shared_ptr<update::Updates> make_updates(const home::Services& services,
                                              std::shared_ptr<windows::PlayerState> player) {
    auto close_window = [player = std::move(player)] {
        if (host::Window* window = player->window) window->window().request_close();
    };
    return std::make_shared<update::Updates>(
        update::UpdateSettings{.services = services, .close_window = std::move(close_window)});
}

// With a torrent's folder go its fingerprints and the copies for receivers; its thumbnails stay.
std::shared_ptr<torrent::TorrentModuleState> make_torrents(const fs::path& cache_folder,
                                                           const home::Services& services,
                                                           std::shared_ptr<media::MediaServices> media) {
    auto forget_media_under = [media = std::move(media)](const fs::path& folder) {
        media->storyboard().cancel_thumb_work_for(folder);
        media->forget_thumbs_for_source(folder);
    };
    return std::make_shared<torrent::TorrentModuleState>(
        torrent::TorrentSettings{.default_dir = torrent::default_torrents_dir(cache_folder),
                                 .forget_media_under = std::move(forget_media_under),
                                 .dht_bootstrap_hosts = services.dht_bootstrap_hosts});
}

// A further window has torrents of its own, and also plays what the first player has downloaded.
media::FindOtherNames torrent_names_in(std::set<fs::path> cache_folders) {
    return [folders = std::move(cache_folders)](const std::vector<std::string>& names) {
        std::vector<std::string> others;
        for (const fs::path& folder : folders)
            std::ranges::move(torrent::other_names_of_torrents(torrent::default_torrents_dir(folder), names),
                              std::back_inserter(others));
        return others;
    };
}

// A receiver gets a torrent's file from the same code as mpv does.
std::shared_ptr<cast::CastState> make_casting(const fs::path& cache_folder,
                                              std::shared_ptr<torrent::TorrentModuleState> torrents) {
    return std::make_shared<cast::CastState>(
        cache_folder, [torrents = std::move(torrents)](cast::ServedTorrent file, cast::ItemRequest request) {
            return torrent::serve_torrent_file_request(
                torrents->torrents(), {std::move(file.info_hash), file.index, std::move(request.name),
                                       std::move(request.range), request.head});
        });
}

// A plugin's cookies go when it does.
plugins::CookiePartitions cookies_in(const std::shared_ptr<host::Partitions>& partitions) {
    return {.clear = [partitions](const std::string& id) { return partitions->clear(id); },
            .list = [partitions] { return partitions->list(); }};
}

}  // namespace

Subsystems::Subsystems(const fs::path& data_folder, const fs::path& cache_folder,
                       const home::Services& services)
    : player(make_player()),
      updates(make_updates(services, player)),
      preview_layer(windows::PreviewPlayer::install(*player, data_folder)),
      media(std::make_shared<media::MediaServices>(cache_folder)),
      torrents(make_torrents(cache_folder, services, media)),
      catalog(std::make_shared<catalog::CatalogModules>(
          services, catalog::CatalogFolders{data_folder, cache_folder, home::resolve_first_player_dir()},
          media)),
      announcements(services, data_folder),
      feedback(services),
      casting(make_casting(cache_folder, torrents)),
      renderers(std::make_shared<dlna::DlnaState>(casting)),
      partitions(std::make_shared<host::Partitions>(home::resolve_first_player_dir())),
      plugins(std::make_shared<plugins::PluginModule>(plugins::PluginSettings{
          home::resolve_first_player_dir(), cache_folder, services, cookies_in(partitions)})),
      gate(std::make_shared<plugins::Gate>(plugins->folders, partitions)) {
    home::set_privacy_rule(commands::is_private_in_logs);
    media::set_torrent_names(torrent_names_in({cache_folder, guests::guest_root_dir().parent_path()}));
    media::set_folder_links_file(home::resolve_first_player_dir() / "allowed-folders");
    media->forget_copies = [cache = casting->cache](const auto& filter, const auto& more) {
        cache->forget(filter, more);
    };
    media->forget_places = [](const auto& filter, const auto& more) {
        windows::forget_open_places(filter);
        windows::forget_places(filter, more);
        windows::remove_left_place_folders();
    };
}

}  // namespace qv::app
