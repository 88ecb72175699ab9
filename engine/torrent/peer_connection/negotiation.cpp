#include "engine/torrent/peer_connection/negotiation.h"

#include "engine/torrent/formats/engine_error.h"
#include "engine/torrent/formats/log_targets.h"
#include "engine/torrent/mse/exchange.h"
#include "engine/torrent/wire/timed_write.h"
#include "net/race.h"
#include "platform/log.h"

namespace qv::engine {
namespace {

using net::Task;
using platform::log_debug;
using platform::log_warn;

constexpr std::string_view log_target = stream_connect_log_target;

Task<Result<AcceptedPeerStream>> accept_plaintext_only(std::shared_ptr<net::Stream> stream,
                                                       net::Clock::duration timeout) {
    AcceptedPeerStream accepted;
    const auto handshake = co_await accepted.read_buf.read_handshake(*stream, timeout);
    QV_CO_TRY(accepted.handshake, with_context(handshake, "error reading handshake"));
    accepted.stream = std::move(stream);
    co_return accepted;
}

Task<Result<AcceptedPeerStream>> accept_sniffing(std::shared_ptr<net::Stream> stream, Endpoint peer,
                                                 MseMode mode, std::span<const KnownSkey> known_skeys) {
    Bytes sniffed;
    QV_CO_TRY(const bool plaintext, co_await sniff_plaintext_prefix(*stream, sniffed));
    if (!plaintext) {
        log_debug(mse_log_target, "peer did not send plaintext prefix, attempting MSE handshake");
        QV_CO_TRY(MseAccepted mse, co_await mse_respond(std::move(stream), std::move(sniffed), known_skeys));
        co_return AcceptedPeerStream{
            .stream = std::move(mse.stream), .handshake = mse.handshake, .encrypted = true};
    }

    log_debug(mse_log_target, "peer sent plaintext BT handshake, using plaintext path");
    if (mode == MseMode::forced) {
        log_warn(log_target, "MSE forced, rejecting plaintext connection addr={}", peer.text());
        co_return fail("MSE is forced, rejecting plaintext connection from " + peer.text(),
                       ErrorKind::access_denied);
    }
    const auto read = co_await read_up_to_size(*stream, sniffed, Handshake::size);
    QV_CO_TRY(with_context(read, "error reading fragmented plaintext handshake"));
    QV_CO_TRY(const Handshake handshake,
              with_context(Handshake::decode(sniffed), "error deserializing plaintext handshake"));
    co_return AcceptedPeerStream{.stream = std::move(stream), .handshake = handshake};
}

Task<Result<ConnectedPeerStream>> connect_and_send_handshake(StreamConnector& connector, Endpoint peer,
                                                             Handshake ours, PeerConnectionOptions options) {
    QV_CO_TRY(PeerStream opened, co_await connector.connect_peer_stream(peer, options.connect_timeout));
    const auto bytes = ours.encode();
    QV_CO_TRY(co_await write_with_timeout(*opened.stream, bytes, options.read_write_timeout, "writing",
                                          EngineError::write_handshake));
    co_return ConnectedPeerStream{std::move(opened.stream), opened.kind};
}

// `outcome` is a failure, or null for a plaintext answer.
void log_failed_exchange(const Result<std::shared_ptr<net::Stream>>& outcome, MseMode mode, Endpoint peer) {
    std::string_view what = "peer answered plaintext";
    std::string cause;
    if (!outcome && is_deadline(outcome.error())) {
        what = "handshake timed out";
    } else if (!outcome) {
        what = "handshake failed";
        cause = ": " + outcome.error().message();
    }
    if (mode == MseMode::forced) {
        log_warn(log_target, "MSE forced but {}, dropping peer{} addr={}", what, cause, peer.text());
    } else {
        log_debug(log_target, "{}{}, redialing plaintext{} addr={}", outcome ? "" : "MSE ", what, cause,
                  peer.text());
    }
}

}  // namespace

Task<Result<AcceptedPeerStream>> mse_accept_incoming_handshake(std::shared_ptr<net::Stream> stream,
                                                               Endpoint peer, MseMode mode,
                                                               net::Clock::duration timeout,
                                                               std::vector<KnownSkey> known_skeys) {
    if (mode == MseMode::disabled) co_return co_await accept_plaintext_only(std::move(stream), timeout);
    auto accepted =
        co_await net::with_timeout(timeout, accept_sniffing(std::move(stream), peer, mode, known_skeys));
    if (!accepted && is_deadline(accepted.error())) {
        co_return fail("MSE incoming handshake timed out", ErrorKind::timed_out);
    }
    co_return accepted;
}

Task<Result<ConnectedPeerStream>> mse_connect_outgoing(std::shared_ptr<StreamConnector> connector,
                                                       Endpoint peer, Handshake ours,
                                                       PeerConnectionOptions options) {
    if (options.mse_mode != MseMode::disabled) {
        QV_CO_TRY(PeerStream opened, co_await connector->connect_peer_stream(peer, options.connect_timeout));
        auto enciphered = co_await net::with_timeout(options.read_write_timeout,
                                                     mse_initiate(std::move(opened.stream), ours));
        if (enciphered && *enciphered) {
            log_debug(log_target, "MSE handshake succeeded, RC4 established addr={}", peer.text());
            co_return ConnectedPeerStream{*std::move(enciphered), opened.kind, true};
        }
        log_failed_exchange(enciphered, options.mse_mode, peer);
        if (options.mse_mode == MseMode::forced) co_return fail(EngineError::mse_forced);
    }
    co_return co_await connect_and_send_handshake(*connector, peer, ours, options);
}

}  // namespace qv::engine
