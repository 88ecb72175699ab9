// The opening of a peer connection in either direction: encrypted or in plaintext, as the MseMode allows.
// The stream that comes out enciphers by itself where that was agreed.
#pragma once

#include <memory>
#include <vector>

#include "base/address.h"
#include "base/result.h"
#include "engine/torrent/mse/known_skey.h"
#include "engine/torrent/peer_connection/options.h"
#include "engine/torrent/peer_connection/stream_connector.h"
#include "engine/torrent/wire/handshake.h"
#include "engine/torrent/wire/read_buf.h"

namespace qv::engine {

// Their handshake has been read; ours is still to be sent.
struct AcceptedPeerStream {
    std::shared_ptr<net::Stream> stream;
    ReadBuf read_buf;  // with what has arrived behind the handshake
    Handshake handshake;
    bool encrypted = false;
};

// Reads the handshake of an accepted connection, all within `timeout`. `known_skeys` are the session's
// torrents.
net::Task<Result<AcceptedPeerStream>> mse_accept_incoming_handshake(std::shared_ptr<net::Stream> stream,
                                                                    Endpoint peer, MseMode mode,
                                                                    net::Clock::duration timeout,
                                                                    std::vector<KnownSkey> known_skeys);

// Our handshake has been sent; theirs is still to be read.
struct ConnectedPeerStream {
    std::shared_ptr<net::Stream> stream;
    ConnectionKind kind = ConnectionKind::tcp;
    bool encrypted = false;
};

net::Task<Result<ConnectedPeerStream>> mse_connect_outgoing(std::shared_ptr<StreamConnector> connector,
                                                            Endpoint peer, Handshake ours,
                                                            PeerConnectionOptions options);

}  // namespace qv::engine
