// Peer exchange (BEP 11), the sending side: once a minute a peer is told which of our live peers are new to
// it, and which have gone.
#pragma once

#include <functional>
#include <set>

#include "base/address.h"
#include "engine/torrent/peer_connection/handler.h"
#include "net/queue.h"

namespace qv::engine {

// Ends with the connection that `tx` leads to.
net::Task<Result<>> run_pex_sender(Endpoint peer, net::Sender<WriterRequest> tx,
                                   std::function<std::set<Endpoint>()> live_peer_addrs);

}  // namespace qv::engine
