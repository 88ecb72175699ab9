// The commands of the module "torrents".
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "src/commands/registry/commands.h"
#include "src/torrent/session/torrent_module.h"

namespace qv::media {
struct MediaServices;
}

namespace qv::torrent {

// Adding, keeping, the state of open torrents, and feeds.
void add_torrent_commands(commands::Commands& commands, const std::shared_ptr<TorrentModuleState>& module);

// The download roots and the folders in them. No root may lie in `guest_root`, where the folders of further
// windows come and go, and such a window cannot choose one.
void add_folder_commands(commands::Commands& commands, const std::shared_ptr<TorrentModuleState>& module,
                         std::filesystem::path guest_root, bool is_guest);

// The tracks of a file, and the search for intros and credits.
void add_analysis_commands(commands::Commands& commands, const std::shared_ptr<TorrentModuleState>& module,
                           std::shared_ptr<media::MediaServices> media);

struct PortStatus {
    std::string state;  // a router's are "mapped", "unmapped" and "no_router"
    std::uint16_t port = 0;
    std::optional<std::string> detail;

    static constexpr JsonField json[] = {
        json_field<&PortStatus::state>("state"),
        json_field<&PortStatus::port>("port"),
        json_field<&PortStatus::detail>("detail"),
    };
};

// Asks the routers whether they forward a TCP port to this machine.
using PortMappingQuery = std::function<net::Task<PortStatus>(std::uint16_t port)>;

// The session's preferences and the network under it.
void add_network_commands(commands::Commands& commands, const std::shared_ptr<TorrentModuleState>& module,
                          PortMappingQuery ask_router);

}  // namespace qv::torrent
