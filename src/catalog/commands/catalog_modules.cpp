#include "src/catalog/commands/catalog_modules.h"

#include "src/catalog/ytdlp/ytdlp_program.h"
#include "src/torrent/dirs/roots.h"

namespace qv::catalog {

CatalogModules::CatalogModules(const home::Services& services, const CatalogFolders& folders,
                               std::shared_ptr<media::MediaServices> media_services, LoginStore login_store)
    : media(std::move(media_services)),
      torrents_folder(torrent::default_torrents_dir(folders.cache)),
      catalog_client(catalog_client_settings(services)),
      movie_db(services, catalog_client),
      torrents(services, torrents_folder),
      covers(services, movie_db, torrents_folder),
      oembed(services),
      ytdlp(services, ytdlp_exe_path(folders.shared_data)),
      subtitle_account(SubtitleApi(services, folders.data), std::move(login_store)),
      subtitle_downloader(services, subtitle_account, media->subtitles, torrents_folder) {}

}  // namespace qv::catalog
