// One connection to one peer of one torrent, from the handshakes to its end.
//
//     net::Queue<WriterRequest> writer;
//     const Result<> end = co_await run_outgoing_connection(
//         connection, std::move(writer.receiver), haves.listen());
//
// It opens with our extended handshake (when the peer supports it), our bitfield (when the handler has one)
// and Unchoke. Then it sends what is queued, a Have for completed pieces and keep-alives, and hands all it
// receives to the handler. It always ends with a failure, which says why; dropping the task closes it.
//
// Messages that wait together leave in one write, and blocks that arrive while the disk is busy are stored
// by one pool job. Both are bounded: a peer that is faster than the disk is not read from.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "base/address.h"
#include "base/result.h"
#include "engine/torrent/peer_connection/handler.h"
#include "engine/torrent/peer_connection/negotiation.h"
#include "engine/torrent/peer_connection/options.h"
#include "net/queue.h"
#include "net/sync.h"

namespace qv::engine {

struct PeerConnection {
    Endpoint peer;
    Id160 info_hash;
    Id160 our_peer_id;
    std::string client_name;  // ours
    PeerConnectionOptions options;
    std::shared_ptr<PeerConnectionHandler> handler;
    std::shared_ptr<StreamConnector> connector;  // for an outgoing connection
    net::Semaphore disk_permits{1};              // shared with all other work on the torrent's disk
};

// The pieces that the torrent completes; nothing where there are none to announce.
using HaveListener = std::optional<net::Broadcast<std::uint32_t>::Listener>;

// Dials, exchanges and checks the handshakes, and runs the connection.
net::Task<Result<>> run_outgoing_connection(PeerConnection connection, net::Receiver<WriterRequest> requests,
                                            HaveListener haves);

// Checks the handshake that was read, sends ours, and runs the connection.
net::Task<Result<>> run_incoming_connection(PeerConnection connection, AcceptedPeerStream accepted,
                                            net::Receiver<WriterRequest> requests, HaveListener haves);

}  // namespace qv::engine
