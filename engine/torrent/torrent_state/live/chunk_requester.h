// Keeps one peer busy: chooses a piece for it, and requests that piece's chunks within the peer's request
// window and the download limits. It leaves a piece half requested when a reader begins to wait for another.
//
// No request has a timeout. Other peers take over what this one does not deliver
// (engine/torrent/chunk_tracker/piece_picker.h).
#pragma once

#include <memory>

#include "engine/torrent/torrent_state/live/live_torrent.h"

namespace qv::engine {

// Runs beside the peer's connection. It succeeds when the two have nothing left to give each other.
net::Task<Result<>> run_peer_chunk_requester(std::shared_ptr<LiveTorrent> torrent,
                                             std::shared_ptr<LivePeerState> peer);

}  // namespace qv::engine
