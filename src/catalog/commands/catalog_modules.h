// Everything that the modules "catalog", "subtitles" and "ytdlp" keep. Making it touches neither the disk nor
// the network and starts no thread: each part waits for its first command.
#pragma once

#include <filesystem>
#include <memory>

#include "src/catalog/covers/covers.h"
#include "src/catalog/movie_db/movie_db.h"
#include "src/catalog/oembed.h"
#include "src/catalog/opensubtitles/subtitle_account.h"
#include "src/catalog/opensubtitles/subtitle_download.h"
#include "src/catalog/releases/torrent_download.h"
#include "src/catalog/ytdlp/ytdlp_installer.h"
#include "src/media/services/media_services.h"

namespace qv::catalog {

struct CatalogFolders {
    std::filesystem::path data;
    std::filesystem::path cache;
    std::filesystem::path shared_data;  // of the player that opened this window, else `data`
};

struct CatalogModules {
    CatalogModules(const home::Services& services, const CatalogFolders& folders,
                   std::shared_ptr<media::MediaServices> media, LoginStore login_store = {});
    CatalogModules(const CatalogModules&) = delete;
    CatalogModules& operator=(const CatalogModules&) = delete;

    std::shared_ptr<media::MediaServices> media;  // whose cache keeps subtitles
    std::filesystem::path torrents_folder;        // the default one
    ServiceClient catalog_client;                 // for proxies, indexers and the configuration document
    MovieDb movie_db;
    TorrentDownloader torrents;
    Covers covers;
    Oembed oembed;
    YtdlpInstaller ytdlp;
    SubtitleAccount subtitle_account;
    SubtitleDownloader subtitle_downloader;
};

}  // namespace qv::catalog
