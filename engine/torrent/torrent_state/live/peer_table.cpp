#include "engine/torrent/torrent_state/live/peer_table.h"

#include <algorithm>
#include <deque>

#include "engine/torrent/formats/engine_error.h"
#include "engine/torrent/formats/log_targets.h"
#include "platform/log.h"

namespace qv::engine {
namespace {

using State = PeerConnectionState;
using namespace std::chrono_literals;

constexpr net::BackoffPolicy reconnect_policy{
    .first_delay = 10s, .factor = 6, .max_delay = 1h, .total_budget = 24h};

// Once, before the back-off begins. Some clients turn a connection away until they have noticed the end of
// the one before, such as the one that fetched the metadata a moment ago.
constexpr auto turned_away_delay = 1s;

// While somebody reads and none is sending, for peers that have sent something before. If no peer is
// connected at all, also for the others that were reached. Mostly the network was gone for a moment, and the
// back-off would keep the reader waiting for many minutes after its return, or use itself up.
constexpr auto stranded_reader_delay = 15s;
// The longest for all others meanwhile: the only seeder may have been away when the film was opened.
constexpr auto longest_delay_for_reader = 1min;

// Two rounds of dialling. Beyond them neither addresses from peer exchange nor early redials join the queue.
constexpr std::size_t max_dial_backlog = 256;
// Far above what honest swarms reach. Beyond it neither peer exchange nor visitors grow the table.
constexpr std::size_t max_known_peers = 65536;

Endpoint unmapped(Endpoint endpoint) {
    endpoint.address = endpoint.address.unmapped();
    return endpoint;
}

std::uint32_t& counter_of(PeerCounts& counts, State state) {
    switch (state) {
        case State::queued: return counts.queued;
        case State::connecting: return counts.connecting;
        case State::live: return counts.live;
        case State::dead: return counts.dead;
        case State::not_needed: break;
    }
    return counts.not_needed;
}

}  // namespace

template <class Change>
void PeerTable::update_counts(Change change) {
    change(counts_);
    session_->stats.peers.with(change);
}

PeerTable::PeerEntry::PeerEntry() : backoff(reconnect_policy) {}

PeerTable::~PeerTable() {
    for (const auto& [address, entry] : peers_) count(entry, -1);
}

PeerCounts PeerTable::counts() const {
    const std::scoped_lock lock(mutex_);
    return counts_;
}

std::vector<std::shared_ptr<LivePeerState>> PeerTable::live_peers() const {
    const std::scoped_lock lock(mutex_);
    std::vector<std::shared_ptr<LivePeerState>> live;
    for (const auto& [address, entry] : peers_) {
        if (entry.state == State::live) live.push_back(entry.connection);
    }
    return live;
}

std::set<Endpoint> PeerTable::live_peer_addrs() const {
    const std::scoped_lock lock(mutex_);
    std::set<Endpoint> addresses;
    for (const auto& [address, entry] : peers_) {
        if (entry.state == State::live && entry.outgoing_addr) addresses.insert(*entry.outgoing_addr);
    }
    return addresses;
}

bool PeerTable::add_peer_if_not_seen(const Endpoint& address) {
    const std::scoped_lock lock(mutex_);
    return add_queued(unmapped(address));
}

void PeerTable::add_exchanged_peer(const Endpoint& address) {
    const std::scoped_lock lock(mutex_);
    if (dial_backlog_ >= max_dial_backlog || peers_.size() >= max_known_peers) return;
    add_queued(unmapped(address));
}

void PeerTable::take_over(const PeerTable& former) {
    const std::scoped_lock lock(mutex_, former.mutex_);
    std::deque<std::pair<Endpoint, std::shared_ptr<PeerCounters>>> known;
    for (const auto& [address, entry] : former.peers_) {
        if (!entry.outgoing_addr) continue;
        if (entry.counters->outgoing_connections > 0) {
            known.emplace_front(*entry.outgoing_addr, entry.counters);
        } else {
            known.emplace_back(*entry.outgoing_addr, entry.counters);
        }
    }
    known.resize(std::min(known.size(), max_dial_backlog / 2));
    for (const auto& [address, counters] : known) {
        if (add_queued(address)) find(address)->counters = counters;
    }
}

void PeerTable::on_dequeued() {
    const std::scoped_lock lock(mutex_);
    --dial_backlog_;
}

Result<std::shared_ptr<LivePeerState>> PeerTable::mark_peer_connecting(const Endpoint& address,
                                                                       net::Sender<WriterRequest> tx) {
    const std::scoped_lock lock(mutex_);
    PeerEntry* entry = find(address);
    if (entry == nullptr) return fail(EngineError::bug_peer_not_found);
    if (entry->state != State::queued && entry->state != State::not_needed) {
        return fail(EngineError::bug_invalid_peer_state);
    }
    set_peer_state(*entry, State::connecting);
    ++entry->counters->outgoing_connection_attempts;
    entry->connection = std::make_shared<LivePeerState>(address, entry->counters, std::move(tx), false);
    return entry->connection;
}

void PeerTable::mark_peer_live(const LivePeerState& peer, ConnectionKind kind) {
    const std::scoped_lock lock(mutex_);
    PeerEntry* entry = entry_of(peer);
    if (entry == nullptr || entry->state != State::connecting) return;
    entry->kind = kind;
    set_peer_state(*entry, State::live);
}

std::shared_ptr<LivePeerState> PeerTable::admit_incoming(const Endpoint& address, ConnectionKind kind,
                                                         net::Sender<WriterRequest> tx) {
    const std::scoped_lock lock(mutex_);
    const auto [position, is_new] = peers_.try_emplace(unmapped(address));
    auto& [key, entry] = *position;
    if (entry.connection) return nullptr;
    if (is_new) {
        count(entry, 1);
        ++counts_.seen;  // the session counts only the addresses that it has found itself
    }
    entry.kind = kind;
    set_peer_state(entry, State::live);
    ++entry.counters->incoming_connections;
    entry.connection = std::make_shared<LivePeerState>(key, entry.counters, std::move(tx), true);
    return entry.connection;
}

void PeerTable::count_refused_incoming(const Endpoint& address) {
    const std::scoped_lock lock(mutex_);
    if (const PeerEntry* entry = find(unmapped(address))) ++entry->counters->incoming_connections;
}

void PeerTable::set_outgoing_addr(const LivePeerState& peer, const Endpoint& listening_at) {
    const std::scoped_lock lock(mutex_);
    if (PeerEntry* entry = find(peer.address())) entry->outgoing_addr = unmapped(listening_at);
}

void PeerTable::reset_peer_backoff(const LivePeerState& peer) {
    const std::scoped_lock lock(mutex_);
    if (PeerEntry* entry = entry_of(peer)) entry->backoff.reset();
}

std::shared_ptr<LivePeerState> PeerTable::count_steal(const Endpoint& victim) {
    const std::scoped_lock lock(mutex_);
    update_counts([](PeerCounts& counts) { ++counts.steals; });
    const PeerEntry* entry = find(victim);
    if (entry == nullptr) return nullptr;
    ++entry->counters->stolen_from;
    return entry->connection;
}

void PeerTable::mark_not_needed(const LivePeerState& peer) {
    const std::scoped_lock lock(mutex_);
    if (PeerEntry* entry = entry_of(peer)) set_peer_state(*entry, State::not_needed);
    forget_if_surplus(peer);
}

std::optional<net::Clock::duration> PeerTable::mark_dead(const LivePeerState& peer, Death death) {
    const std::scoped_lock lock(mutex_);
    PeerEntry* entry = entry_of(peer);
    if (entry == nullptr) return std::nullopt;
    set_peer_state(*entry, State::dead);
    if (peer.is_incoming()) {
        platform::log_debug(live_log_target, "incoming peer died, not re-queueing peer={}",
                            peer.address().text());
        forget_if_surplus(peer);
        return std::nullopt;
    }
    const PeerCounters& counters = *entry->counters;
    if (death.hung_up && counters.errors == 1 && counters.fetched_bytes == 0) return turned_away_delay;
    const bool is_missed =
        counters.fetched_bytes > 0 || (counters.outgoing_connections > 0 && counts_.live == 0);
    if (death.reader_is_stranded && is_missed) return stranded_reader_delay;
    const auto delay = entry->backoff.next();
    // The more have died, the longer: a deserted swarm may have thousands.
    const auto longest_delay = longest_delay_for_reader * (1 + counts_.dead / max_dial_backlog);
    if (death.reader_is_stranded && (!delay || *delay > longest_delay) && dial_backlog_ < max_dial_backlog) {
        entry->backoff.reset();
        return longest_delay;
    }
    if (!delay) {
        platform::log_debug(live_log_target, "dropping peer, backoff exhausted peer={}",
                            peer.address().text());
        count(*entry, -1);
        peers_.erase(peer.address());
    }
    return delay;
}

void PeerTable::set_aside_if_queued(const Endpoint& address) {
    const std::scoped_lock lock(mutex_);
    PeerEntry* entry = find(address);
    if (entry != nullptr && entry->state == State::queued) set_peer_state(*entry, State::not_needed);
}

void PeerTable::requeue_if_dead(const Endpoint& address) {
    const std::scoped_lock lock(mutex_);
    PeerEntry* entry = find(address);
    if (entry == nullptr || entry->state != State::dead) return;
    set_peer_state(*entry, State::queued);
    enqueue(address);
}

void PeerTable::reconnect_not_needed_peers() {
    const std::scoped_lock lock(mutex_);
    std::vector<Endpoint> elsewhere;
    for (auto& [address, entry] : peers_) {
        if (entry.state != State::not_needed || !entry.outgoing_addr) continue;
        if (entry.outgoing_addr == address) {
            set_peer_state(entry, State::queued);
            enqueue(address);
        } else {
            platform::log_debug(live_log_target,
                                "peer will by retried on different address peer={} outgoing_addr={}",
                                address.text(), entry.outgoing_addr->text());
            elsewhere.push_back(*entry.outgoing_addr);
        }
    }
    for (const Endpoint& address : elsewhere) add_queued(address);
}

PeerTable::PeerEntry* PeerTable::find(const Endpoint& address) {
    const auto found = peers_.find(address);
    return found == peers_.end() ? nullptr : &found->second;
}

PeerTable::PeerEntry* PeerTable::entry_of(const LivePeerState& peer) {
    PeerEntry* entry = find(peer.address());
    return entry != nullptr && entry->connection.get() == &peer ? entry : nullptr;
}

bool PeerTable::add_queued(const Endpoint& address) {
    const auto [position, is_new] = peers_.try_emplace(address);
    if (!is_new) return false;
    position->second.outgoing_addr = address;
    count(position->second, 1);
    update_counts([](PeerCounts& counts) { ++counts.seen; });
    enqueue(address);
    return true;
}

// One host can dial us from any number of ports, and each would stay for good.
void PeerTable::forget_if_surplus(const LivePeerState& peer) {
    const PeerEntry* entry = find(peer.address());
    if (!peer.is_incoming() || peers_.size() <= max_known_peers || entry == nullptr || entry->connection)
        return;
    count(*entry, -1);
    peers_.erase(peer.address());
}

void PeerTable::enqueue(const Endpoint& address) {
    if (peer_queue_.push(address)) ++dial_backlog_;
}

void PeerTable::set_peer_state(PeerEntry& entry, State state) {
    count(entry, -1);
    entry.state = state;
    count(entry, 1);
    if (state != State::connecting && state != State::live) entry.connection.reset();
}

void PeerTable::count(const PeerEntry& entry, int change) {
    update_counts([&](PeerCounts& counts) {
        counter_of(counts, entry.state) += change;
        if (entry.state == State::live) counts.live_by_kind[static_cast<std::size_t>(entry.kind)] += change;
    });
}

}  // namespace qv::engine
