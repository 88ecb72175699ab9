// Packaged BitTorrent clients and a SOCKS5 proxy as far ends, each a process that ends with its object. They
// multicast and dial, so they start only in a test's own network (network_namespace.h). The program that
// includes this defines QV_SOURCE_FOLDER.
//
//     RUN_IN_OWN_NETWORK();
//     const NetworkHost far;
//     connect_to(far, {"v0", "192.168.77.1/24"}, {"v1", "192.168.77.2/24"});
//     const TorrentClient seeder(Client::transmission, far, torrent, {.has_content = true});
#pragma once

#include <fmt/core.h>

#include <stdexcept>

#include "base/json.h"
#include "platform/files.h"
#include "tests/support/network_namespace.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/test_torrent.h"

namespace qv::test {

// `config` is described in libtorrent_peer.py.
inline platform::Command libtorrent_command(const Json& config) {
    return {.program = "/usr/bin/python3",
            .arguments = {QV_SOURCE_FOLDER "/tests/support/libtorrent_peer.py", write_json(config)},
            .output = platform::Stream::pipe,
            .errors = platform::Stream::same};
}

// Returns once libtorrent is ready.
inline platform::Process start_libtorrent(const platform::Command& command) {
    if (!in_own_network()) throw std::logic_error("a client would reach the machine's own network");
    auto started = platform::start_program(command).value();
    const auto line = started.output.next_line();
    if (line != "ready") throw std::runtime_error("libtorrent did not start: " + line.value_or("no output"));
    return started.process;
}

enum class Client { libtorrent, transmission };

struct ClientSettings {
    std::uint16_t port = 6881;
    bool has_content = false;
    bool from_magnet_link = false;  // libtorrent only; with the torrent's trackers
    bool encrypted = false;         // only encrypted connections; otherwise it dials in plaintext
    bool utp = false;               // libtorrent then refuses TCP; transmission prefers uTP
    bool local_discovery = false;
    JsonObject libtorrent;  // further members of its configuration
    JsonObject libtorrent_settings;
};

// Transmission starts in the background, dials only what it finds itself, and no loopback address.
class TorrentClient {
public:
    TorrentClient(Client client, const NetworkHost& host, const TestTorrent& torrent,
                  const ClientSettings& settings)
        : content_folder_(torrent.info->files.size() > 1 ? folder_ / "data" / *torrent.info->name
                                                         : folder_ / "data"),
          process_(start(client, host, torrent, settings)) {}
    TorrentClient(TorrentClient&&) = delete;
    ~TorrentClient() {
        process_.kill();
        process_.wait();
    }

    // Where the torrent's relative paths begin.
    const std::filesystem::path& content_folder() const { return content_folder_; }

private:
    platform::Process start(Client client, const NetworkHost& host, const TestTorrent& torrent,
                            const ClientSettings& settings) const {
        if (settings.has_content) torrent.write_files(content_folder_);
        platform::create_folders(folder_ / "watched").value();
        const auto file = folder_ / "watched/test.torrent";
        platform::create_file(file, torrent.torrent_bytes).value();
        if (client == Client::transmission)
            return platform::start_program(host.command(transmission(settings))).value().process;

        JsonObject config = libtorrent_config(settings);
        config.append("source",
                      settings.from_magnet_link ? torrent.magnet_link_with_trackers() : file.native());
        return start_libtorrent(host.command(libtorrent_command(config)));
    }

    JsonObject libtorrent_config(const ClientSettings& settings) const {
        constexpr int forced = 0, disabled = 2;
        JsonObject own = settings.libtorrent_settings;
        for (const std::string direction : {"in", "out"}) {
            own.append(direction + "_enc_policy", settings.encrypted ? forced : disabled);
        }
        for (const std::string direction : {"enable_incoming_", "enable_outgoing_"}) {
            own.append(direction + "utp", settings.utp);
            own.append(direction + "tcp", !settings.utp);
        }
        own.append("enable_lsd", settings.local_discovery);
        JsonObject config = settings.libtorrent;
        config.append("port", settings.port);
        config.append("folder", (folder_ / "data").native());
        config.append("settings", std::move(own));
        return config;
    }

    platform::Command transmission(const ClientSettings& settings) const {
        platform::create_file(folder_ / "settings.json",
                              R"({"rpc-enabled":false,"rename-partial-files":false,"cache-size-mb":0})")
            .value();
        return {
            .program = "/usr/bin/transmission-daemon",
            .arguments = {"--foreground", "--config-dir", folder_.path(), "--watch-dir", folder_ / "watched",
                          "--download-dir", folder_ / "data", "--peerport", std::to_string(settings.port),
                          "--no-dht", "--no-portmap", settings.utp ? "--utp" : "--no-utp",
                          settings.local_discovery ? "--lpd" : "--no-lpd",
                          settings.encrypted ? "--encryption-required" : "--encryption-tolerated"}};
    }

    TemporaryFolder folder_;
    std::filesystem::path content_folder_;
    platform::Process process_;
};

// Listens on port 1080 of the host when it returns.
inline platform::Process start_socks_proxy(const NetworkHost& host, const std::string& user,
                                           const std::string& password) {
    const platform::Command proxy{.program = "/usr/bin/microsocks",
                                  .arguments = {"-u", user, "-P", password}};
    auto started = platform::start_program(host.command(proxy)).value();
    host.configure("until ss -ltn | grep -q :1080; do sleep 0.02; done");
    return started.process;
}

}  // namespace qv::test
