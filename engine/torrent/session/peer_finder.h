// Starts the searches for a torrent's peers: the DHT, local discovery and trackers, as far as the session has
// them and the torrent allows them.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/dht/dht.h"
#include "engine/torrent/discovery/local_discovery.h"
#include "engine/torrent/discovery/peer_source.h"
#include "engine/torrent/session/torrent_table.h"
#include "engine/torrent/trackers/tracker_client.h"

namespace qv::engine {

struct PeerQuery {
    Id160 info_hash;
    std::vector<std::string> trackers;
    std::vector<Endpoint> initial_peers;
    std::optional<net::Clock::duration> announce_interval;
    bool is_private = false;  // BEP 27: trackers only
    bool announce = true;     // to the DHT and the local network; trackers always learn of us
    bool is_further = false;  // beside a search that runs: these trackers only
};

struct PeerFinder {
    // Each is null when the session goes without it.
    std::shared_ptr<dht::DhtNode> dht;
    std::shared_ptr<LocalDiscovery> lsd;
    std::shared_ptr<TrackerClient> tracker_client;

    std::vector<Url> session_trackers;
    std::optional<std::uint16_t> announce_port;
    std::weak_ptr<TorrentTable> table;  // for the figures that trackers are told
    net::CancelToken token;

    // Nothing when there is no way to find a peer. Any thread may call these.
    std::optional<PeerSource> make_peer_source(const PeerQuery& query) const;
    std::optional<PeerSource> peer_source_for_torrent(const TorrentHandle& torrent) const;
    // From trackers that a running torrent was not started with.
    std::optional<PeerSource> further_peer_source(const TorrentHandle& torrent,
                                                  std::vector<std::string> trackers) const;
};

}  // namespace qv::engine
