#include "engine/torrent/peer_connection/peer_connection.h"

#include "engine/torrent/formats/engine_error.h"
#include "engine/torrent/formats/log_targets.h"
#include "engine/torrent/peer_connection/peer_wire.h"
#include "engine/torrent/wire/timed_write.h"
#include "platform/log.h"

namespace qv::engine {
namespace {

Result<> check_handshake(const Handshake& theirs, const PeerConnection& connection) {
    if (theirs.info_hash != connection.info_hash) return fail(EngineError::wrong_info_hash);
    if (theirs.peer_id == connection.our_peer_id) return fail(EngineError::connecting_to_ourselves);
    return {};
}

}  // namespace

net::Task<Result<>> run_outgoing_connection(PeerConnection connection, net::Receiver<WriterRequest> requests,
                                            HaveListener haves) {
    const auto start = net::now();
    const Handshake ours = Handshake::ours(connection.info_hash, connection.our_peer_id);
    QV_CO_TRY(ConnectedPeerStream connected,
              co_await mse_connect_outgoing(connection.connector, connection.peer, ours, connection.options));
    connection.handler->on_connected(net::now() - start);

    ReadBuf read_buf;
    QV_CO_TRY(const Handshake theirs,
              co_await read_buf.read_handshake(*connected.stream, connection.options.read_write_timeout));
    platform::log_trace(peer_connection_log_target, "connected addr={} kind={} peer_id={}",
                        connection.peer.text(), connection_kind_text(connected.kind),
                        describe_peer_id(theirs.peer_id));
    QV_CO_TRY(check_handshake(theirs, connection));
    QV_CO_TRY(connection.handler->on_handshake(theirs, connected.kind));

    PeerWire wire(std::move(connection), std::move(connected.stream), std::move(read_buf),
                  std::move(requests), std::move(haves));
    co_return co_await wire.manage_peer_connection(theirs.supports_extended());
}

net::Task<Result<>> run_incoming_connection(PeerConnection connection, AcceptedPeerStream accepted,
                                            net::Receiver<WriterRequest> requests, HaveListener haves) {
    QV_CO_TRY(check_handshake(accepted.handshake, connection));
    platform::log_trace(peer_connection_log_target, "incoming connection: id={} addr={}",
                        describe_peer_id(accepted.handshake.peer_id), connection.peer.text());
    const auto ours = Handshake::ours(connection.info_hash, connection.our_peer_id).encode();
    QV_CO_TRY(co_await write_with_timeout(*accepted.stream, ours, connection.options.read_write_timeout,
                                          "writing handshake", EngineError::write_handshake));

    PeerWire wire(std::move(connection), std::move(accepted.stream), std::move(accepted.read_buf),
                  std::move(requests), std::move(haves));
    co_return co_await wire.manage_peer_connection(accepted.handshake.supports_extended());
}

}  // namespace qv::engine
