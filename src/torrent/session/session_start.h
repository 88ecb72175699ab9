// Starts an engine session as the player wants it.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"
#include "net/task.h"
#include "src/torrent/state/open_torrents.h"
#include "src/torrent/state/session_prefs.h"

namespace qv::engine {
class OpenFileLimiter;
}

namespace qv::torrent {

struct SessionSetup {
    std::filesystem::path default_dir;
    SessionPrefs prefs;
    std::optional<std::string> bind_interface;
    std::vector<std::string> dht_bootstrap_hosts;  // "host:port"
    std::shared_ptr<engine::OpenFileLimiter> open_files;
};

// Prunes the store, listens on the first free port from 42800 on, and leaves every restored torrent paused:
// nothing downloads until the interface asks for it.
net::Task<Result<SessionPtr>> start_engine_session(SessionSetup setup);

}  // namespace qv::torrent
