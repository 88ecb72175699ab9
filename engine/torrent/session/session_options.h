// How a session is set up. The defaults give one that finds peers by every means, dials them over TCP,
// accepts no connections and keeps nothing but the DHT's routing table.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/address.h"
#include "base/url.h"
#include "engine/dht/dht.h"
#include "engine/torrent/peer_connection/options.h"
#include "engine/torrent/storage/torrent_storage.h"
#include "engine/torrent/torrent_state/torrent_shared.h"
#include "net/cancel.h"

namespace qv::engine {

// With a uTP listener, outgoing connections use uTP as well.
enum class ListenMode { tcp_only, utp_only, tcp_and_utp };

struct ListenSettings {
    Endpoint listen_address{IpAddress::any_v6()};  // of TCP and uTP alike; port 0 lets the system choose
    ListenMode mode = ListenMode::tcp_only;
    bool ipv4_only = false;  // [::] becomes 0.0.0.0
    // Nothing: the listening port, unless the address is a loopback address.
    std::optional<std::uint16_t> announce_port;
    bool enable_port_forwarding = false;     // of the announced port, by UPnP
    std::size_t max_pending_incoming = 256;  // handshakes in progress, for each listener
};

struct DhtSettings {
    std::vector<std::string> bootstrap_addresses;  // "host:port"; the engine knows none by itself
    std::optional<dht::DhtPersistence> persistence = dht::DhtPersistence();
    std::optional<std::uint16_t> port;
};

struct PersistenceSettings {
    std::optional<std::filesystem::path> folder;  // nothing: one in the user's cache folder
    bool restore_paused = false;                  // whatever the store says of each torrent
};

// Timeouts of peer connections. What a torrent leaves unset is the session's, and what the session leaves
// unset is the default of PeerConnectionOptions.
struct PeerConnectionSettings {
    std::optional<net::Clock::duration> connect_timeout;
    std::optional<net::Clock::duration> read_write_timeout;
    std::optional<net::Clock::duration> keep_alive_interval;

    PeerConnectionOptions applied_to(PeerConnectionOptions options) const {
        options.connect_timeout = connect_timeout.value_or(options.connect_timeout);
        options.read_write_timeout = read_write_timeout.value_or(options.read_write_timeout);
        options.keep_alive_interval = keep_alive_interval.value_or(options.keep_alive_interval);
        return options;
    }
};

struct ConnectSettings {
    // "socks5://[user:password@]host:port". It carries peer connections and HTTP, but nothing that uses UDP.
    std::optional<std::string> proxy_url;
    PeerConnectionSettings peer_connection;
    bool enable_tcp = true;
};

struct EngineSessionOptions {
    // The network
    std::optional<ListenSettings> listen;
    ConnectSettings connect;
    std::optional<std::string> bind_device_name;  // the interface that every socket keeps to
    bool ipv4_only = false;
    MseMode encryption_policy = MseMode::disabled;
    std::optional<std::string> blocklist_url;  // http, https or file
    std::optional<std::string> allowlist_url;
    std::optional<Id160> peer_id;  // nothing: a random one
    std::string http_user_agent = "tavex 9.0.1";

    // Finding peers
    std::optional<DhtSettings> dht = DhtSettings();
    bool disable_local_service_discovery = false;
    bool disable_trackers = false;
    std::vector<Url> trackers;  // added to those of every torrent

    // The disk
    std::optional<PersistenceSettings> persistence;  // nothing: torrents are neither stored nor restored
    bool fastresume = false;                         // the store keeps have-bitfields too
    std::shared_ptr<const StorageFactory> default_storage_factory;  // null: FilesystemStorageFactory

    // Limits
    bool disable_upload = false;
    std::optional<std::uint32_t> upload_limit;  // bytes per second, of all torrents together
    std::optional<std::uint32_t> download_limit;
    std::size_t default_peer_limit = default_live_peer_limit;
    std::size_t concurrent_init_limit = default_concurrent_init_limit;  // on a disk: torrents that check
    std::size_t blocking_job_limit = default_blocking_job_limit;        // on a disk: jobs. Also: open streams

    // Cancelling it ends the session's tasks, and the session's end cancels it. Nothing: a new one.
    std::optional<net::CancelToken> cancellation_token;
};

}  // namespace qv::engine
