// Follows a release's torrent link to its end: a magnet link, or a .torrent file, which is kept for the
// torrent front end. Any address will do: indexers usually live in the viewer's own network.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "base/json_record.h"
#include "src/catalog/service_client.h"

namespace qv::catalog {

// Either `magnet` or `info_hash` is set.
struct FetchedTorrent {
    std::optional<std::string> magnet;
    std::optional<std::string> info_hash;
    std::optional<std::string> name;

    static constexpr JsonField json[] = {
        json_field<&FetchedTorrent::magnet>("magnet"),
        json_field<&FetchedTorrent::info_hash>("info_hash"),
        json_field<&FetchedTorrent::name>("name"),
    };
};

// Any thread; outlives its tasks.
class TorrentDownloader {
public:
    // `torrents_folder` is the default folder of src/torrent/dirs/roots.h.
    TorrentDownloader(const home::Services& services, std::filesystem::path torrents_folder);

    // Fails with "bad_url", "too_large", "not_torrent", an indexer's code, or the disk's error.
    net::Task<Result<FetchedTorrent>> fetch_catalog_torrent(std::string address) const;

private:
    net::Task<Result<FetchedTorrent>> store_catalog_torrent(net::HttpResponse response) const;

    ServiceClient client_;
    std::filesystem::path torrents_folder_;
};

}  // namespace qv::catalog
