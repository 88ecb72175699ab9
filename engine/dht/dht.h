// A node of the Mainline DHT (BEP 5, with IPv6 after BEP 32): finds the peers of a torrent without a tracker.
//
//     QV_TRY(const auto node, create_dht_node({.cancel = session_token.child()}));
//     DhtPeerStream peers = get_peers(node, info_hash, listen_port);
//     while (const auto peer = co_await peers.next()) …
//
// This header is all that a user of the DHT needs. Any thread may call it.
#pragma once

#include <chrono>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/address.h"
#include "base/result.h"
#include "engine/dualstack_sockets/bind_device.h"
#include "engine/primitives/id160.h"
#include "net/cancel.h"
#include "net/queue.h"
#include "net/runtime.h"

namespace qv::dht {

class DhtNode;

struct DhtConfig {
    // Each is "host:port". A node none of whose hosts answers within a day ends, and so does one without any.
    std::vector<std::string> bootstrap_hosts;
    // Nothing: the port of the state file while it is free, else one that the system chooses.
    std::optional<std::uint16_t> port;
    bool ipv4_only = false;
    std::optional<sockets::BindDevice> bind_device;
    // The node runs until this is cancelled, whoever still holds it.
    net::CancelToken cancel;
};

// Starts a node with a new id and empty tables. Fails when its socket cannot be bound.
Result<std::shared_ptr<DhtNode>> create_dht_node(const DhtConfig& config);

struct DhtPersistence {
    std::optional<std::filesystem::path> file;               // nothing: dht.json in the user's cache folder
    std::optional<std::chrono::milliseconds> dump_interval;  // nothing: a minute
};

// Starts a node from its state file, and rewrites the file at every interval. A file that is missing or
// damaged means a fresh node; one that cannot be read is a failure.
net::Task<Result<std::shared_ptr<DhtNode>>> load_dht_state(DhtPersistence persistence, DhtConfig config);

// The peers that a search finds. The search goes on, and asks again every minute, until this is destroyed.
class DhtPeerStream {
public:
    DhtPeerStream(net::Receiver<Endpoint> peers, net::AbortOnDrop search)
        : peers_(std::move(peers)), search_(std::move(search)) {}

    // The next peer; the same one may come again. Nothing once the node was cancelled.
    net::Receiver<Endpoint>::Receive next() { return peers_.receive(); }

private:
    net::Receiver<Endpoint> peers_;
    net::AbortOnDrop search_;
};

// With a port, the search also announces this machine as a peer that listens there.
DhtPeerStream get_peers(std::shared_ptr<DhtNode> node, const Id160& info_hash,
                        std::optional<std::uint16_t> announce_port);

}  // namespace qv::dht
