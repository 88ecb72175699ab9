// A connection that the session has accepted, on its way into a live torrent.
#pragma once

#include "base/address.h"
#include "engine/torrent/peer_connection/negotiation.h"

namespace qv::engine {

struct IncomingPeerHandover {
    Endpoint address;
    ConnectionKind kind = ConnectionKind::tcp;
    AcceptedPeerStream accepted;
};

enum class AdmissionOutcome { admitted, already_active, limit_reached };

}  // namespace qv::engine
