// Keeps the trackers of a session's torrents informed, and passes on the peers that they name.
//
// Every tracker is announced to on its own: "started" at once, then at the interval that it asks for, after a
// failure with a growing delay; sooner while a reader has no peer; "completed" as soon as the download has
// finished; and "stopped" when the torrent has not been announced for a moment, or the session ends.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>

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
    // Asked before each announce, on any thread. Nothing for a torrent that is not known yet, or no more.
    std::function<std::optional<TrackerStats>()> stats;
    // These wait until nothing is left, and until somebody reads what no peer is there for; false when that
    // will not come. They may be empty.
    std::function<net::Task<bool>()> becomes_whole;
    std::function<net::Task<bool>()> lacks_peers;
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

    // Ends these tasks, sends every "stopped" at once, and waits for the answers.
    net::Task<> take_leave();

private:
    class Registration;
    class Unfinished;

    static net::Task<> announce_repeatedly(std::shared_ptr<TrackerClient> self, Url tracker,
                                           TrackedTorrent torrent, net::Sender<Endpoint> peers);
    static net::Task<> announce_stop(std::shared_ptr<TrackerClient> self, Url tracker, TrackedTorrent torrent,
                                     AnnounceRequest request, std::shared_ptr<Unfinished> unfinished);
    net::Task<Result<AnnounceResponse>> announce(Url tracker, AnnounceRequest request);
    void log_failure(const Url& tracker, const Error& error);

    const Id160 peer_id_;
    const std::uint16_t port_;
    const std::uint32_t key_;
    const net::HttpClient http_;
    net::Semaphore http_slots_;
    const std::shared_ptr<UdpTrackerClient> udp_;
    const net::CancelToken leaving_;                                  // cancelled with the session
    platform::Locked<std::map<std::pair<Id160, Url>, int>> running_;  // how many tasks track each pair
    platform::Locked<std::set<std::string>> refusals_;                // as logged
    std::atomic<int> unfinished_ = 0;  // these tasks, and each "stopped" that is to be sent
    net::Notify finished_;
};

}  // namespace qv::engine
