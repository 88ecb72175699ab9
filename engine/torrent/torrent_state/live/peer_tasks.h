// How a live torrent comes by its connections. Each has one task, which holds one of the torrent's peer
// permits, runs the connection beside its chunk requester, and at the end decides whether and when the peer
// is dialled again. A pause drops these tasks where they stand.
#pragma once

#include <memory>
#include <optional>

#include "engine/torrent/discovery/peer_source.h"
#include "engine/torrent/torrent_state/incoming_peer.h"
#include "engine/torrent/torrent_state/live/live_torrent.h"

namespace qv::engine {

// Dials the addresses of `peer_queue` that pass the session's filters, and enters those of `source` into the
// torrent's peer table, which feeds that queue.
void start_peer_adders(const std::shared_ptr<LiveTorrent>& torrent, net::Receiver<Endpoint> peer_queue,
                       std::optional<PeerSource> source);
void start_external_peer_adder(const std::shared_ptr<LiveTorrent>& torrent, PeerSource source);

// Never waits. A connection that is not admitted is closed.
AdmissionOutcome admit_incoming_peer(const std::shared_ptr<LiveTorrent>& torrent,
                                     IncomingPeerHandover handover);

}  // namespace qv::engine
