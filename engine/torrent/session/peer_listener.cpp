#include "engine/torrent/session/peer_listener.h"

#include <fmt/core.h>

#include <functional>

#include "engine/torrent/session/session_log.h"
#include "net/task_set.h"

namespace qv::engine {
namespace {

using namespace std::chrono_literals;

constexpr auto pause_after_accept_error = 10s;
constexpr auto initializing_torrent_wait = 5s;

struct Connection {
    std::shared_ptr<net::Stream> stream;
    Endpoint peer;
    ConnectionKind kind = ConnectionKind::tcp;
};

Result<> check_address(SessionServices& services, const IpAddress& address) {
    const auto verdict = services.peer_filter.check(address);
    if (verdict == PeerFilter::Verdict::allowed) return {};
    ++services.stats.blocked_incoming_count;
    return fail(
        fmt::format("Incoming ip {} is {}", address.text(),
                    verdict == PeerFilter::Verdict::in_blocklist ? "in blocklist" : "not in allowlist"),
        ErrorKind::access_denied);
}

std::vector<KnownSkey> known_skeys(TorrentTable& table) {
    std::vector<KnownSkey> skeys;
    for (const auto& torrent : table.all()) skeys.emplace_back(torrent->info_hash());
    return skeys;
}

net::Task<Result<>> handle_incoming_connection(const SessionCore& core, Connection connection) {
    QV_CO_TRY(check_address(*core.services, connection.peer.address));
    const PeerConnectionOptions& options = core.torrent_defaults.peer_connection;
    QV_CO_TRY(AcceptedPeerStream accepted,
              co_await mse_accept_incoming_handshake(std::move(connection.stream), connection.peer,
                                                     options.mse_mode, options.read_write_timeout,
                                                     known_skeys(*core.table)));
    const Handshake handshake = accepted.handshake;
    platform::log_trace(session_log_target, "received handshake from {}: {} (encrypted={})",
                        connection.peer.text(), handshake.info_hash.hex(), accepted.encrypted);
    if (handshake.peer_id == core.services->peer_id) {
        co_return fail("seems like we are connecting to ourselves, ignoring");
    }
    const auto torrent = core.table->find(handshake.info_hash);
    if (!torrent)
        co_return fail("didn't find a matching torrent " + handshake.info_hash.hex(), ErrorKind::not_found);

    const Result<> ready =
        co_await net::with_timeout(initializing_torrent_wait, torrent->wait_until_initialized());
    if (!ready || !torrent->admit_incoming_peer({connection.peer, connection.kind, std::move(accepted)})) {
        co_return fail(fmt::format("torrent {} is not live, ignoring connection", torrent->id()));
    }
    co_return Result<>();
}

net::Task<> check_and_admit(std::shared_ptr<const SessionCore> core, Connection connection) {
    const Endpoint peer = connection.peer;
    platform::log_trace(session_log_target, "accepted connection from {}", peer.text());
    const Result<> admitted = co_await handle_incoming_connection(*core, std::move(connection));
    if (!admitted) {
        platform::log_debug(session_log_target, "error checking incoming connection: {} addr={}",
                            admitted.error().message(), peer.text());
    }
}

net::Task<> accept_peers(std::shared_ptr<const SessionCore> core,
                         std::move_only_function<net::Task<Result<Connection>>()> accept,
                         std::size_t max_pending) {
    net::TaskSet<> checks;
    for (;;) {
        while (checks.try_next()) continue;
        if (checks.size() >= max_pending) co_await checks.wait_next();
        auto connection = co_await accept();
        if (connection) {
            checks.add(check_and_admit(core, *std::move(connection)));
        } else {
            platform::log_warn(session_log_target, "error accepting: {}", connection.error().message());
            co_await net::sleep_for(pause_after_accept_error);
        }
    }
}

net::Task<Result<Connection>> accept_tcp(net::TcpListener& listener) {
    auto stream = co_await listener.accept();
    if (!stream) co_return fail(stream.error().with_context("error accepting TCP"));
    const Endpoint peer = stream->peer();
    co_return Connection{std::make_shared<net::TcpStream>(*std::move(stream)), peer, ConnectionKind::tcp};
}

net::Task<Result<Connection>> accept_utp(UtpTransport& socket) {
    auto accepted = co_await socket.accept();
    if (!accepted) co_return fail(accepted.error().with_context("error accepting uTP"));
    co_return Connection{std::move(accepted->stream), accepted->peer, ConnectionKind::utp};
}

}  // namespace

net::Task<> run_tcp_listener(std::shared_ptr<const SessionCore> core, net::TcpListener listener,
                             std::size_t max_pending) {
    return accept_peers(
        std::move(core), [tcp = std::move(listener)]() mutable { return accept_tcp(tcp); }, max_pending);
}

net::Task<> run_utp_listener(std::shared_ptr<const SessionCore> core, std::shared_ptr<UtpTransport> socket,
                             std::size_t max_pending) {
    return accept_peers(
        std::move(core), [utp = std::move(socket)] { return accept_utp(*utp); }, max_pending);
}

}  // namespace qv::engine
