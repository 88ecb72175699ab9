// Every peer that a live torrent knows, by its address, and where it stands:
//
//     queued ──> connecting ──> live ──> dead ──> queued, after its back-off
//                                    └─> not_needed ──> queued, when the torrent wants more again
//
// A peer that connects to us is live at once. The table keeps the counts of the torrent and of the session,
// and sends each address that becomes queued to the peer adder. IPv4-mapped addresses count as IPv4. Any
// thread may call anything.
#pragma once

#include <cstddef>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <unordered_map>
#include <vector>

#include "base/address.h"
#include "base/result.h"
#include "engine/torrent/torrent_state/live/live_peer_state.h"
#include "engine/torrent/torrent_state/session_services.h"
#include "net/backoff.h"
#include "net/queue.h"

namespace qv::engine {

enum class PeerConnectionState : std::uint8_t { queued, connecting, live, dead, not_needed };

class PeerTable {
public:
    PeerTable(std::shared_ptr<SessionServices> session, net::Sender<Endpoint> peer_queue)
        : session_(std::move(session)), peer_queue_(std::move(peer_queue)) {}
    // Takes its peers out of the session's counts.
    ~PeerTable();

    PeerCounts counts() const;
    std::vector<std::shared_ptr<LivePeerState>> live_peers() const;
    // Where the live peers can be dialled, as far as that is known.
    std::set<Endpoint> live_peer_addrs() const;

    // False when it is known already.
    bool add_peer_if_not_seen(const Endpoint& address);
    // The same for an address from peer exchange, where anybody can invent thousands that each take a connect
    // timeout. It is left out while many wait to be dialled, so that it never delays the others for long.
    void add_exchanged_peer(const Endpoint& address);
    // Adds one round of dialling of what the torrent's table before knew, first those that were reached.
    void take_over(const PeerTable& former);
    // The peer adder has taken an address from its queue.
    void on_dequeued();

    // --- A connection begins ------------------------------------------------------------------------

    // Fails unless the peer is queued or not needed.
    Result<std::shared_ptr<LivePeerState>> mark_peer_connecting(const Endpoint& address,
                                                                net::Sender<WriterRequest> tx);
    void mark_peer_live(const LivePeerState& peer, ConnectionKind kind);
    // Null when there is a connection with that address already.
    std::shared_ptr<LivePeerState> admit_incoming(const Endpoint& address, ConnectionKind kind,
                                                  net::Sender<WriterRequest> tx);
    void count_refused_incoming(const Endpoint& address);

    // --- While it runs. A connection that the entry has parted from changes nothing ---------------------

    void set_outgoing_addr(const LivePeerState& peer, const Endpoint& listening_at);
    void reset_peer_backoff(const LivePeerState& peer);
    // Counts the steal, and returns the victim's connection if it has one.
    std::shared_ptr<LivePeerState> count_steal(const Endpoint& victim);

    // --- It ends ------------------------------------------------------------------------------------

    void mark_not_needed(const LivePeerState& peer);
    struct Death {
        bool hung_up = false;  // it took the connection and then closed it
        bool reader_is_stranded = false;
    };
    // Returns when to dial the peer again. Nothing for one that had dialled us, and for one whose back-off is
    // exhausted, which is forgotten.
    std::optional<net::Clock::duration> mark_dead(const LivePeerState& peer, Death death);

    // --- Without a connection -----------------------------------------------------------------------

    void set_aside_if_queued(const Endpoint& address);
    void requeue_if_dead(const Endpoint& address);
    void reconnect_not_needed_peers();

private:
    struct PeerEntry {
        PeerEntry();

        net::Backoff backoff;
        std::shared_ptr<PeerCounters> counters = std::make_shared<PeerCounters>();
        PeerConnectionState state = PeerConnectionState::queued;
        std::shared_ptr<LivePeerState> connection;  // while connecting or live
        ConnectionKind kind = ConnectionKind::tcp;  // while live
        std::optional<Endpoint> outgoing_addr;
    };

    // These need `mutex_` held.
    PeerEntry* find(const Endpoint& address);
    PeerEntry* entry_of(const LivePeerState& peer);
    bool add_queued(const Endpoint& address);
    void forget_if_surplus(const LivePeerState& peer);
    void enqueue(const Endpoint& address);
    void set_peer_state(PeerEntry& entry, PeerConnectionState state);
    void count(const PeerEntry& entry, int change);
    template <class Change>
    void update_counts(Change change);

    const std::shared_ptr<SessionServices> session_;
    const net::Sender<Endpoint> peer_queue_;

    mutable std::mutex mutex_;
    std::unordered_map<Endpoint, PeerEntry> peers_;
    PeerCounts counts_;
    std::size_t dial_backlog_ = 0;  // the addresses in `peer_queue_`
};

}  // namespace qv::engine
