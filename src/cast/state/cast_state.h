// Everything that casting keeps, for Chromecast receivers and for the DLNA renderers that share the server,
// the cache and the conversions. src/app/ owns it. Making it starts nothing and touches nothing.
//
// Each part guards its own data, and none calls another while it holds its lock.
#pragma once

#include <filesystem>
#include <memory>

#include "src/cast/convert/conversions.h"
#include "src/cast/convert/preparations.h"
#include "src/cast/discovery/cast_discovery.h"
#include "src/cast/server/media_server.h"
#include "src/cast/state/connected_receiver.h"

namespace qv::cast {

struct CastState {
    // The cast cache is the folder "cast" in `cache_dir`.
    CastState(const std::filesystem::path& cache_dir, TorrentAnswerer torrents);

    // At start: deletes the private copies of the last run, on a thread that then ends.
    void open_cache_in_background();

    // Supersedes all Chromecast loads and stops the server.
    void stop_active_serving();
    // That, and ends the session. Returns the last position known, or 0.
    double disconnect_cast_session();

    // At exit: ends all work. Waits at most 700 ms for the receiver to be stopped and files to be deleted.
    void shut_down();

    const std::shared_ptr<CastCache> cache;
    Preparations preparations{cache};
    Conversions conversions{cache};
    MediaServer server;
    CastDiscovery discovery;
    ConnectedReceiver receiver;
    LoadQueue loads;  // toward the Chromecast receiver
};

}  // namespace qv::cast
