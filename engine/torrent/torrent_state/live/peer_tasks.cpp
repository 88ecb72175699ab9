#include "engine/torrent/torrent_state/live/peer_tasks.h"

#include "engine/torrent/formats/log_targets.h"
#include "engine/torrent/peer_connection/peer_connection.h"
#include "engine/torrent/torrent_state/live/chunk_requester.h"
#include "engine/torrent/torrent_state/live/peer_handler.h"
#include "net/race.h"
#include "platform/log.h"
#include "platform/random.h"

namespace qv::engine {
namespace {

using Torrent = std::shared_ptr<LiveTorrent>;
using Peer = std::shared_ptr<LivePeerState>;

// For the answers to all that a peer may ask, and as many messages of our own.
constexpr std::size_t writer_queue_capacity = 2 * max_unanswered_requests;

// While others wait for a place, a peer must give its own up that has sent no block in this time. One is
// asked to leave in each period, so that an honest one mostly gets the time to unchoke us.
constexpr std::chrono::seconds max_useless_time{60};
constexpr std::chrono::seconds leaving_period{10};

net::Task<Result<>> run_reconnect_task(Torrent torrent, Endpoint address, net::Clock::duration delay) {
    co_await net::sleep_for(delay);
    torrent->peers().requeue_if_dead(address);
    co_return Result<>();
}

bool is_hang_up(const Error& error) {
    return error.kind() == ErrorKind::closed || error.kind() == ErrorKind::unexpected_end ||
           is_engine_error(error, EngineError::peer_disconnected_reading_handshake);
}

void handle_peer_death(const Torrent& torrent, LivePeerState& peer, const Result<>& outcome) {
    if (!outcome) {
        platform::log_debug(live_log_target, "error managing peer: {} addr={}", outcome.error().message(),
                            peer.address().text());
        ++peer.counters().errors;
    }
    if (!torrent->release_work(peer)) return;  // paused meanwhile, and the peer table is of no use any more
    if (outcome || torrent->is_finished_without_stream_demand()) {
        if (!outcome) platform::log_debug(live_log_target, "torrent finished, not re-queueing");
        torrent->peers().mark_not_needed(peer);
        torrent->reconnect_if_needed_again();
    } else if (const auto delay =
                   torrent->peers().mark_dead(peer, {.hung_up = is_hang_up(outcome.error()),
                                                     .reader_is_stranded = torrent->has_stranded_reader()})) {
        torrent->spawn(peer.address(), "wait_for_peer", run_reconnect_task(torrent, peer.address(), *delay));
    }
}

PeerConnection describe_connection(const Torrent& torrent, const Peer& peer) {
    const SessionServices& session = torrent->session();
    return {.peer = peer->address(),
            .info_hash = torrent->info().info_hash,
            .our_peer_id = session.peer_id,
            .client_name = session.client_name,
            .options = torrent->shared().options.peer_connection,
            .handler = std::make_shared<PeerHandler>(torrent, peer),
            .connector = session.connector,
            .disk_permits = torrent->shared().disk_permits().jobs};
}

net::Task<Result<>> manage_peer(Torrent torrent, Peer peer, net::Task<Result<>> connection,
                                [[maybe_unused]] net::Semaphore::Permit permit) {
    const auto first = co_await net::race(std::move(connection), run_peer_chunk_requester(torrent, peer));
    handle_peer_death(torrent, *peer, first.index() == 0 ? std::get<0>(first) : std::get<1>(first));
    co_return Result<>();
}

void dial(const Torrent& torrent, const Endpoint& address, net::Semaphore::Permit permit) {
    net::Queue<WriterRequest> writer(writer_queue_capacity);
    const auto peer = torrent->peers().mark_peer_connecting(address, std::move(writer.sender));
    if (!peer) {  // it has connected to us while it waited in the queue
        platform::log_debug(live_log_target, "not connecting: {} addr={}", peer.error().message(),
                            address.text());
        return;
    }
    auto connection = run_outgoing_connection(describe_connection(torrent, *peer), std::move(writer.receiver),
                                              torrent->listen_for_haves());
    torrent->spawn(address, "manage_peer",
                   manage_peer(torrent, *peer, std::move(connection), std::move(permit)));
}

// Why the session does not dial this address, if it does not.
std::optional<std::string_view> refusal_to_dial(SessionServices& session, const Endpoint& address) {
    if (session.ipv4_only && address.address.is_v6()) return "skipping ipv6 peer (ipv4_only=true)";
    if (address.port == 0) return "skipping peer with port 0";
    const PeerFilter::Verdict verdict = session.peer_filter.check(address.address);
    if (verdict == PeerFilter::Verdict::allowed) return std::nullopt;
    ++session.stats.blocked_outgoing_count;
    return verdict == PeerFilter::Verdict::in_blocklist ? "blocked outgoing connection (by the blacklist)"
                                                        : "blocked outgoing connection (by the allowlist)";
}

void make_room(const Torrent& torrent) {
    if (torrent->is_finished_without_stream_demand()) return;
    std::vector<Peer> useless = torrent->peers().live_peers();
    std::erase_if(useless, [now = net::now()](const Peer& peer) {
        return peer->counters().fetched_bytes > 0 || now - peer->began() < max_useless_time;
    });
    if (useless.empty()) return;
    const Peer& leaving = useless[platform::random_number<std::uint32_t>() % useless.size()];
    platform::log_debug(live_log_target, "making room for another peer addr={}", leaving->address().text());
    leaving->tx().push(Disconnect{});
}

net::Task<net::Semaphore::Permit> wait_for_place(Torrent torrent) {
    for (;;) {
        auto first =
            co_await net::race(torrent->live_peer_permits().acquire(), net::sleep_for(leaving_period));
        if (first.index() == 0) co_return std::get<0>(std::move(first));
        make_room(torrent);
    }
}

net::Task<Result<>> run_peer_adder(Torrent torrent, net::Receiver<Endpoint> peer_queue) {
    while (const auto address = co_await peer_queue.receive()) {
        torrent->peers().on_dequeued();
        if (torrent->shared().options.upload_disabled && torrent->is_finished_without_stream_demand()) {
            platform::log_debug(live_log_target, "ignoring peer as we are finished addr={}", address->text());
            torrent->peers().set_aside_if_queued(*address);
            torrent->reconnect_if_needed_again();
        } else if (const auto refusal = refusal_to_dial(torrent->session(), *address)) {
            platform::log_debug(live_log_target, "{} addr={}", *refusal, address->text());
        } else {
            auto permit = co_await wait_for_place(torrent);
            dial(torrent, *address, std::move(permit));
        }
    }
    co_return fail(EngineError::torrent_is_not_live);
}

net::Task<Result<>> run_external_peer_adder(Torrent torrent, PeerSource source) {
    while (const auto address = co_await source.next()) torrent->peers().add_peer_if_not_seen(*address);
    platform::log_debug(live_log_target, "peer_rx closed, closing peer adder id={}", torrent->shared().id);
    co_return Result<>();
}

}  // namespace

void start_peer_adders(const Torrent& torrent, net::Receiver<Endpoint> peer_queue,
                       std::optional<PeerSource> source) {
    torrent->spawn("peer_adder", run_peer_adder(torrent, std::move(peer_queue)));
    if (source) start_external_peer_adder(torrent, *std::move(source));
}

void start_external_peer_adder(const Torrent& torrent, PeerSource source) {
    torrent->spawn("external_peer_adder", run_external_peer_adder(torrent, std::move(source)));
}

AdmissionOutcome admit_incoming_peer(const Torrent& torrent, IncomingPeerHandover handover) {
    auto permit = torrent->live_peer_permits().try_acquire();
    if (!permit) {
        platform::log_debug(live_log_target, "limit of live peers reached, dropping incoming peer");
        torrent->peers().count_refused_incoming(handover.address);
        make_room(torrent);
        return AdmissionOutcome::limit_reached;
    }
    net::Queue<WriterRequest> writer(writer_queue_capacity);
    const Peer peer =
        torrent->peers().admit_incoming(handover.address, handover.kind, std::move(writer.sender));
    if (!peer) {
        platform::log_debug(live_log_target,
                            "peer already active, ignoring incoming connection addr={} kind={}",
                            handover.address.text(), connection_kind_text(handover.kind));
        return AdmissionOutcome::already_active;
    }
    auto connection =
        run_incoming_connection(describe_connection(torrent, peer), std::move(handover.accepted),
                                std::move(writer.receiver), torrent->listen_for_haves());
    torrent->spawn(peer->address(), "manage_incoming_peer",
                   manage_peer(torrent, peer, std::move(connection), *std::move(permit)));
    return AdmissionOutcome::admitted;
}

}  // namespace qv::engine
