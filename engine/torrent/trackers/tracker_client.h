// Keeps the trackers of a session's torrents informed, and passes on the peers that they name.
//
// Every tracker is announced to on its own: "started" at once, then at the interval that it asks for, after a
// failure with a growing delay; "completed" with the first announce after the download has finished; and
// "stopped" when the torrent has not been announced for a moment, or the session ends.
#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <optional>

#include "base/url.h"
#include "engine/torrent/trackers/announce.h"
#include "engine/torrent/trackers/udp_tracker_client.h"
#include "net/cancel.h"
#include "net/http_client.h"
#include "net/queue.h"
#include "net/sync.h"
#include "platform/locked.h"

namespace qv::engine {

struct TrackerStats {
    std::uint64_t uploaded_bytes = 0;
    std::uint64_t downloaded_bytes = 0;
    // Trackers name no seeders to a client that has nothing left, so "unknown" is 1.
    std::uint64_t left_bytes = 1;
};

struct TrackedTorrent {
    Id160 info_hash;
    std::function<TrackerStats()> stats;           // asked before each announce, on any thread
    std::optional<net::Clock::duration> interval;  // replaces what the trackers ask for
};

// Owned by a std::shared_ptr. Any thread may use it.
class TrackerClient : public std::enable_shared_from_this<TrackerClient> {
public:
    TrackerClient(const Id160& peer_id, std::uint16_t port, net::HttpClient http,
                  std::shared_ptr<UdpTrackerClient> udp, net::CancelToken session);

    // Whether the scheme is http, https or udp.
    static bool supports(const Url& tracker);

    // Announces until the task is dropped.
    net::Task<> track(Url tracker, TrackedTorrent torrent, net::Sender<Endpoint> peers);

private:
    class Registration;

    static net::Task<> announce_repeatedly(std::shared_ptr<TrackerClient> self, Url tracker,
                                           TrackedTorrent torrent, net::Sender<Endpoint> peers);
    static net::Task<> announce_stop(std::shared_ptr<TrackerClient> self, Url tracker,
                                     AnnounceRequest request);
    net::Task<Result<AnnounceResponse>> announce(Url tracker, AnnounceRequest request);

    const Id160 peer_id_;
    const std::uint16_t port_;
    const std::uint32_t key_;
    const net::HttpClient http_;
    net::Semaphore http_slots_;
    const std::shared_ptr<UdpTrackerClient> udp_;
    const net::CancelToken session_;
    platform::Locked<std::map<std::pair<Id160, Url>, int>> running_;  // how many tasks track each pair
};

}  // namespace qv::engine
