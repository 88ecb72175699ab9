// The request to add a torrent to a session, and its answer.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "engine/torrent/formats/metainfo.h"
#include "engine/torrent/session/session_options.h"

namespace qv::engine {

class TorrentHandle;

// A text is a magnet link, an info hash of 40 hexadecimal digits, or the http or https URL of a .torrent
// file or of a redirect to a magnet link. Bytes are a .torrent file.
using TorrentAddInput = std::variant<std::string, Bytes>;

struct TorrentAddOptions {
    bool list_only = false;  // only answer what the torrent holds; the session stays as it is
    bool start_paused = false;
    std::optional<TorrentId> requested_id;

    // At most one of the two. With neither, the selection of the magnet link, else all files. The expression
    // is searched in each file's path, whose components are joined with a backslash.
    std::optional<std::vector<std::size_t>> only_files;
    std::optional<std::string> only_files_regex;

    // At most one of the two. With neither, the session's folder, or for several files a folder under it that
    // is named after the torrent.
    std::optional<std::filesystem::path> output_folder;
    std::optional<std::filesystem::path> sub_folder;  // under the session's folder
    bool allow_overwrite = false;                     // use files that exist, and what is good in them
    std::shared_ptr<const StorageFactory> storage;    // null: the session's

    std::vector<Endpoint> initial_peers;
    std::vector<std::string> extra_trackers;                // not for magnet links and private torrents
    std::optional<net::Clock::duration> announce_interval;  // replaces what trackers ask for

    std::optional<std::size_t> live_peer_limit;  // nothing: the session's default
    PeerConnectionSettings peer_connection_options;
    std::optional<std::uint32_t> download_limit;  // bytes per second
    std::optional<std::uint32_t> upload_limit;
};

struct TorrentListing {
    std::shared_ptr<const InfoDictionary> info;
    Bytes torrent_bytes;  // the .torrent file; for a magnet link, one that was built
    std::optional<std::vector<std::size_t>> only_files;
    std::filesystem::path output_folder;
    std::vector<Endpoint> seen_peers;  // met while a magnet link was resolved
};

struct TorrentAddResult {
    enum class Kind { added, already_in_session, file_listing };

    Kind kind = Kind::added;
    std::shared_ptr<TorrentHandle> torrent;  // unless it is a listing
    std::optional<TorrentListing> listing;   // with `list_only`
};

}  // namespace qv::engine
