#include "engine/torrent/session/peer_finder.h"

#include <set>

#include "engine/torrent/session/session_log.h"

namespace qv::engine {
namespace {

// A torrent that is not taking addresses holds its searches up once this many wait.
constexpr std::size_t max_waiting_addresses = 4096;

net::Task<> search_dht(dht::DhtPeerStream search, net::Sender<Endpoint> peers) {
    while (const auto peer = co_await search.next()) co_await peers.send(*peer);
}

std::shared_ptr<TorrentHandle> find_torrent(const std::weak_ptr<TorrentTable>& weak_table,
                                            const Id160& info_hash) {
    const auto table = weak_table.lock();
    return table ? table->find(info_hash) : nullptr;
}

using Wait = net::Task<Result<>> (TorrentHandle::*)();

net::Task<bool> happens(std::shared_ptr<TorrentHandle> torrent, Wait wait) {
    if (!torrent) co_return false;
    const Result<> happened = co_await (*torrent.*wait)();
    co_return happened.has_value();
}

// What is left counts against the whole torrent, not the selection: a stream may ask for any piece, and a
// tracker that takes us for a seeder names no other seeders.
std::optional<TrackerStats> tracker_stats_for_info_hash(const std::weak_ptr<TorrentTable>& weak_table,
                                                        const Id160& info_hash) {
    const auto torrent = find_torrent(weak_table, info_hash);
    if (!torrent || torrent->state() == TorrentStateKind::error) return std::nullopt;
    const TorrentStatsSnapshot snapshot = torrent->torrent_stats_snapshot();
    const bool is_checked =
        snapshot.state == TorrentStateKind::paused || snapshot.state == TorrentStateKind::live;
    return TrackerStats{
        .uploaded_bytes = snapshot.uploaded_bytes,
        .downloaded_bytes = snapshot.downloaded_bytes,
        .left_bytes = torrent->info().lengths.total_length() - (is_checked ? snapshot.progress_bytes : 0)};
}

std::set<Url> choose_trackers(const PeerQuery& query, const std::vector<Url>& session_trackers) {
    std::vector<Url> own;
    for (const std::string& text : query.trackers) {
        if (auto url = Url::parse(text)) own.push_back(*std::move(url));
    }
    std::set<Url> chosen;
    if (query.is_private && own.size() > 1) {
        platform::log_warn(
            session_log_target,
            "private trackers are not fully implemented, so using only the first tracker info_hash={}",
            query.info_hash.hex());
        chosen.insert(own.front());
    } else {
        chosen.insert(own.begin(), own.end());
        if (!query.is_further) chosen.insert(session_trackers.begin(), session_trackers.end());
    }
    std::erase_if(chosen, [](const Url& tracker) { return !TrackerClient::supports(tracker); });
    return chosen;
}

}  // namespace

std::optional<PeerSource> PeerFinder::make_peer_source(const PeerQuery& query) const {
    net::Queue<Endpoint> found(max_waiting_addresses);
    std::vector<net::AbortOnDrop> searches;
    const auto start = [&](net::Task<> search) {
        searches.emplace_back(net::spawn(net::run_under(token, std::move(search))));
    };

    if (!query.is_private && !query.is_further) {
        const auto port = query.announce ? announce_port : std::nullopt;
        if (dht) start(search_dht(dht::get_peers(dht, query.info_hash, port), found.sender));
        if (lsd) start(LocalDiscovery::search(lsd, query.info_hash, port, found.sender));
    }
    if (tracker_client) {
        const auto event = [&](Wait wait) {
            return [torrents = table, hash = query.info_hash, wait] {
                return happens(find_torrent(torrents, hash), wait);
            };
        };
        const TrackedTorrent torrent{
            .info_hash = query.info_hash,
            .stats = [torrents = table,
                      hash = query.info_hash] { return tracker_stats_for_info_hash(torrents, hash); },
            .becomes_whole = event(&TorrentHandle::wait_until_whole),
            .lacks_peers = event(&TorrentHandle::wait_until_stranded),
            .interval = query.announce_interval};
        for (const Url& tracker : choose_trackers(query, session_trackers)) {
            start(tracker_client->track(tracker, torrent, found.sender));
        }
    }
    if (searches.empty() && query.initial_peers.empty()) return std::nullopt;

    PeerSource source(std::move(found.receiver), std::move(searches));
    source.add_known(query.initial_peers);
    return source;
}

std::optional<PeerSource> PeerFinder::peer_source_for_torrent(const TorrentHandle& torrent) const {
    const TorrentShared& shared = torrent.shared();
    return make_peer_source({.info_hash = torrent.info_hash(),
                             .trackers = torrent.trackers(),
                             .initial_peers = shared.options.initial_peers,
                             .announce_interval = shared.options.announce_interval,
                             .is_private = torrent.info().is_private});
}

std::optional<PeerSource> PeerFinder::further_peer_source(const TorrentHandle& torrent,
                                                          std::vector<std::string> trackers) const {
    return make_peer_source({.info_hash = torrent.info_hash(),
                             .trackers = std::move(trackers),
                             .announce_interval = torrent.shared().options.announce_interval,
                             .is_further = true});
}

}  // namespace qv::engine
