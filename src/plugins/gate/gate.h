// The gate: all that reaches the network for a plugin passes here, and is held to the plugin's reach.
//
//     film_proxy.h      the proxy through which mpv reads a plugin's film
//     picture_route.h   the pictures that it shows
//     plugin_fetch.h    its own requests
//     film_reads.h      the parts of its films that the player reads itself
//     connections.h     the rule that all of them share
//
// The program has one. Making it costs nothing; it listens from the first film or picture on. Any thread.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

#include "host/partitions.h"
#include "net/http_server.h"
#include "src/plugins/disk/folders.h"
#include "src/plugins/gate/connections.h"
#include "src/plugins/gate/gate_registry.h"
#include "src/plugins/gate/picture_cache.h"

namespace qv::plugins {

// How many plugins were removed in this run. The mutex is held while a file is written that must not outlive
// a removal.
struct PluginRemovalRecord {
    std::mutex mutex;
    std::uint64_t count = 0;
};

class Gate : public std::enable_shared_from_this<Gate> {
public:
    Gate(PluginFolders plugin_folders, std::shared_ptr<host::Partitions> cookie_partitions)
        : folders(std::move(plugin_folders)), partitions(std::move(cookie_partitions)) {}

    // Listens on 127.0.0.1, once, and returns the port. After a failure the next call tries again.
    Result<std::uint16_t> open_gate_listener();

    // For a plugin that is removed. May wait for the disk.
    void forget_plugin(const std::string& plugin);

    const PluginFolders folders;
    const std::shared_ptr<host::Partitions> partitions;
    GateRegistry registry;
    PictureCache pictures;
    Connections connections;
    PluginRemovalRecord removals;
    std::mutex fingerprinting;  // its job is to make plugins' films take turns at being analysed

private:
    std::mutex listener_mutex_;
    std::unique_ptr<net::HttpServer> server_;
};

// What the plugin's films and pictures may reach now. Fails with ErrorKind::access_denied.
net::Task<Result<PluginReach>> present_reach(std::shared_ptr<Gate> gate, std::string plugin);

// Sends a request for a film or picture and follows up to five redirects, judging each anew. From the first
// redirect to another origin on, no header but Range is sent.
net::Task<Result<net::HttpResponse>> get_through_gate(std::shared_ptr<Gate> gate, std::string plugin,
                                                      net::HttpRequest request);

// Records the failure among the plugin's refusals. Answers 403 for a refusal and 502 for all else.
net::HttpAnswer refuse(Gate& gate, const std::string& plugin, const Error& error);

}  // namespace qv::plugins
