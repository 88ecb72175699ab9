// Starts an engine session as the player wants it.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"
#include "net/task.h"
#include "platform/file_lock.h"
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

// The right to the engine's store, for as long as it lives.
struct StoreClaim {
    std::optional<platform::FileLock> lock;  // none on a disk that has no locks
};

struct StartedSession {
    SessionPtr session;
    // Nothing when another player with the same data folder has the store. The session then keeps none,
    // restores nothing, and checks the files of each torrent that is added.
    std::optional<StoreClaim> store;
};

// Waits up to 2 seconds for the store and prunes it, listens on the first free port from 42800 on, and leaves
// every restored torrent paused: nothing downloads until the interface asks for it.
net::Task<Result<StartedSession>> start_engine_session(SessionSetup setup);

}  // namespace qv::torrent
