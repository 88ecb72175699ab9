// What is fixed when a torrent is added, and shared by all its states and tasks.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/address.h"
#include "base/bytes.h"
#include "engine/torrent/formats/metainfo.h"
#include "engine/torrent/peer_connection/options.h"
#include "engine/torrent/storage/torrent_storage.h"
#include "engine/torrent/torrent_state/session_services.h"

namespace qv::engine {

using TorrentId = std::size_t;

inline constexpr std::size_t default_live_peer_limit = 128;

struct TorrentOptions {
    std::filesystem::path output_folder;
    std::size_t live_peer_limit = default_live_peer_limit;  // connecting and connected together
    PeerConnectionOptions peer_connection;
    // Bytes per second, besides the session's limits.
    std::optional<std::uint32_t> download_limit;
    std::optional<std::uint32_t> upload_limit;
    bool upload_disabled = false;

    // Kept for the session, which builds the torrent's peer source of them.
    std::vector<Endpoint> initial_peers;
    std::optional<net::Clock::duration> announce_interval;
};

struct TorrentShared {
    TorrentId id = 0;
    std::shared_ptr<const InfoDictionary> info;
    Bytes torrent_bytes;                      // the .torrent file
    std::optional<std::string> display_name;  // from a magnet link
    std::vector<std::string> trackers;        // URLs, each once
    TorrentOptions options;
    std::shared_ptr<const StorageFactory> storage_factory;
    std::shared_ptr<SessionServices> session;

    DiskPermits disk_permits() const { return session->disks.permits_for(options.output_folder); }
    // "id=3 info_hash=0a4d…", for log lines.
    std::string log_fields() const {
        return "id=" + std::to_string(id) + " info_hash=" + info->info_hash.hex();
    }
};

}  // namespace qv::engine
