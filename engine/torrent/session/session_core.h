// What a session is made of. Its own tasks hold this and not the EngineSession, whose end is what cancels
// them. Nothing in it is replaced after construction.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>

#include "engine/torrent/session/peer_finder.h"
#include "engine/torrent/session/torrent_table.h"
#include "engine/torrent/torrent_state/session_services.h"
#include "net/http_client.h"

namespace qv::engine {

struct SessionCore {
    std::shared_ptr<SessionServices> services;
    std::shared_ptr<TorrentTable> table;
    PeerFinder peer_finder;
    net::HttpClient http_client;
    std::optional<Endpoint> listen_address;

    // What an add falls back on. The folder is the one under which torrents get theirs.
    TorrentOptions torrent_defaults;
    std::shared_ptr<const StorageFactory> default_storage_factory;
};

}  // namespace qv::engine
