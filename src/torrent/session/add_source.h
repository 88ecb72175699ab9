// Opens a torrent: from a magnet link, or the address or path of a .torrent file, to an address for each of
// its files.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/json_record.h"
#include "src/torrent/session/torrent_module.h"

namespace qv::torrent {

struct AddedFile {
    std::uint64_t index = 0;
    std::string path;  // in the torrent, joined with "/"
    std::uint64_t size = 0;
    std::string url;  // on the stream server

    static constexpr JsonField json[] = {
        json_field<&AddedFile::index>("index"),
        json_field<&AddedFile::path>("path"),
        json_field<&AddedFile::size>("size"),
        json_field<&AddedFile::url>("url"),
    };
};

struct AddedTorrent {
    std::string info_hash;  // also its key among the open torrents
    std::optional<std::string> name;
    std::vector<AddedFile> files;
    std::vector<std::string> trackers;  // six at most
    // The torrent's folder, when it is certain that the torrent had none before.
    std::optional<std::string> created;

    static constexpr JsonField json[] = {
        json_field<&AddedTorrent::info_hash>("info_hash"), json_field<&AddedTorrent::name>("name"),
        json_field<&AddedTorrent::files>("files"),         json_field<&AddedTorrent::trackers>("trackers"),
        json_field<&AddedTorrent::created>("created"),
    };
};

// Starts the session if need be. A new torrent is paused, and nothing of it downloads until one of its
// addresses is read. One that is open already stays as it is, unless it has failed, as on a full disk, or one
// of its files has gone: then its files are checked and it can be read again.
net::Task<Result<AddedTorrent>> add_torrent_from_source(std::shared_ptr<TorrentModuleState> module,
                                                        std::string source, SessionPrefs prefs);

}  // namespace qv::torrent
