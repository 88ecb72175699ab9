// Paces a torrent's uploads: requests pass the torrent's rate limit and the session's, and then go to their
// connections, which read the blocks from the disk.
//
// Under a limit the peers take turns, a block each (round robin). In a common queue a peer could hear nothing
// for so long that it takes us for dead.
#pragma once

#include <memory>

#include "engine/torrent/peer_connection/handler.h"
#include "engine/torrent/torrent_state/session_services.h"
#include "net/queue.h"

namespace qv::engine {

struct UploadRequest {
    net::Sender<WriterRequest> tx;
    ChunkInfo chunk;
};

// The request of a peer that has gone holds up nobody. Ends when the queue is closed.
net::Task<Result<>> run_upload_scheduler(net::Receiver<UploadRequest> requests,
                                         std::shared_ptr<const RateLimits> torrent_limits,
                                         std::shared_ptr<const SessionServices> session);

}  // namespace qv::engine
