// Adding a torrent to a session, on a caller's request or from the session's store.
#pragma once

#include <memory>

#include "engine/torrent/session/add_options.h"
#include "engine/torrent/session/session_core.h"

namespace qv::engine {

net::Task<Result<TorrentAddResult>> add_torrent_to_session(std::shared_ptr<const SessionCore> core,
                                                           TorrentAddInput input, TorrentAddOptions options);

// Adds every stored torrent under its id; one that fails is logged and keeps its record. Those whose disk is
// silent, or that must be resolved from peers, go on as tasks of the session.
net::Task<Result<>> restore_stored_torrents(std::shared_ptr<const SessionCore> core, bool all_paused);

}  // namespace qv::engine
