#include "engine/torrent/trackers/tracker_client.h"

#include <fmt/core.h>

#include <algorithm>

#include "engine/torrent/trackers/http_tracker.h"
#include "net/backoff.h"
#include "net/runtime.h"
#include "platform/log.h"
#include "platform/random.h"

namespace qv::engine {
namespace {

using namespace std::chrono_literals;

// Together they keep one tracker from naming peers faster than dead ones can be dialled, which would leave
// all other peers waiting behind them.
constexpr std::size_t max_peers_per_announce = 2 * wanted_peer_count;  // IPv4 and IPv6
constexpr std::chrono::seconds min_interval = 1min;
// For one that names nobody yet: somebody may wait for the first peer.
constexpr std::chrono::seconds min_interval_without_peers = 10s;

constexpr std::chrono::seconds max_interval = 2h;
constexpr net::BackoffPolicy retry_delays{.first_delay = 10s, .factor = 2, .max_delay = 10min};

// At a time. A torrent chooses how many trackers it names, and each request takes descriptors, and a thread
// while libcurl looks its host up.
constexpr std::size_t max_http_announces = 128;

// A torrent that is listed and then added, or paused and resumed, is tracked again within this time. Its
// "stopped" could overtake the new "started", so none is sent.
constexpr auto stop_delay = 5s;

// A tracker's URL may hold a passkey, which some trackers repeat when they refuse it.
std::string message_without_passkey(const Error& error, const Url& tracker) {
    constexpr std::size_t min_passkey_size = 16;
    std::string message = error.message();
    for (std::string_view rest = tracker.text(); !rest.empty();) {
        const std::string_view part = rest.substr(0, rest.find_first_of("/?&="));
        if (part.size() >= min_passkey_size) {
            for (std::size_t at = 0; (at = message.find(part, at)) != message.npos;)
                message.replace(at, part.size(), "…");
        }
        rest.remove_prefix(std::min(part.size() + 1, rest.size()));
    }
    return message;
}

void set_stats(AnnounceRequest& request, const TrackerStats& stats) {
    request.uploaded = stats.uploaded_bytes;
    request.downloaded = stats.downloaded_bytes;
    request.left = stats.left_bytes;
}

net::Task<> run_until(net::CancelToken end, net::Task<> task) {
    static_cast<void>(co_await net::run_under(std::move(end), std::move(task)));  // fails by ending
}

// Ends once `event` has happened, but not before `begin`, and at `end` at the latest. Returns whether it has.
net::Task<bool> wait_for(std::function<net::Task<bool>()> event, net::Clock::time_point begin,
                         net::Clock::time_point end) {
    co_await net::sleep_until(begin);
    if (event) {
        const auto first = co_await net::race(net::sleep_until(end), event());
        if (first.index() == 1 && std::get<1>(first)) co_return true;
    }
    co_await net::sleep_until(end);
    co_return false;
}

}  // namespace

// What take_leave() waits for.
class TrackerClient::Unfinished {
public:
    explicit Unfinished(std::shared_ptr<TrackerClient> client) : client_(std::move(client)) {
        ++client_->unfinished_;
    }
    Unfinished(Unfinished&&) = delete;
    ~Unfinished() {
        if (--client_->unfinished_ == 0) client_->finished_.notify_all();
    }

private:
    std::shared_ptr<TrackerClient> client_;
};

// Counts a running task, and takes leave of the tracker when the task is dropped.
class TrackerClient::Registration {
public:
    Registration(std::shared_ptr<TrackerClient> client, Url tracker, const TrackedTorrent& torrent)
        : client_(std::move(client)), torrent_(torrent), key_(torrent.info_hash, std::move(tracker)) {
        client_->running_.with([&](auto& running) { ++running[key_]; });
    }
    Registration(Registration&&) = delete;
    ~Registration() {
        client_->running_.with([&](auto& running) {
            if (--running[key_] == 0) running.erase(key_);
        });
        if (last_accepted)
            net::spawn(announce_stop(client_, key_.second, torrent_, *last_accepted, unfinished_));
    }

    std::optional<AnnounceRequest> last_accepted;

private:
    std::shared_ptr<TrackerClient> client_;
    TrackedTorrent torrent_;
    std::pair<Id160, Url> key_;
    std::shared_ptr<Unfinished> unfinished_ = std::make_shared<Unfinished>(client_);
};

TrackerClient::TrackerClient(const Id160& peer_id, std::uint16_t port, net::HttpClient http,
                             std::shared_ptr<UdpTrackerClient> udp, net::CancelToken session)
    : peer_id_(peer_id),
      port_(port),
      key_(platform::random_number<std::uint32_t>()),
      http_(std::move(http)),
      http_slots_(max_http_announces),
      udp_(std::move(udp)),
      leaving_(session.child()) {}

bool TrackerClient::supports(const Url& tracker) {
    return is_one_of(tracker.scheme(), "http", "https", "udp");
}

// Only a refusal needs the viewer, who learns of each once.
void TrackerClient::log_failure(const Url& tracker, const Error& error) {
    const std::string text =
        fmt::format("error announcing: {} tracker={}://{}", message_without_passkey(error, tracker),
                    tracker.scheme(), tracker.host());
    const bool is_news = error.kind() == ErrorKind::access_denied &&
                         refusals_.with([&](auto& logged) { return logged.insert(text).second; });
    platform::log_record(is_news ? platform::LogLevel::warn : platform::LogLevel::debug, tracker_log_target,
                         "{}", text);
}

net::Task<> TrackerClient::track(Url tracker, TrackedTorrent torrent, net::Sender<Endpoint> peers) {
    return run_until(leaving_, announce_repeatedly(shared_from_this(), std::move(tracker), std::move(torrent),
                                                   std::move(peers)));
}

net::Task<> TrackerClient::announce_repeatedly(std::shared_ptr<TrackerClient> self, Url tracker,
                                               TrackedTorrent torrent, net::Sender<Endpoint> peers) {
    Registration registration(self, tracker, torrent);
    net::Backoff backoff(retry_delays);
    std::chrono::seconds patience = min_interval;  // of a reader without a peer
    for (;;) {
        AnnounceRequest request{.info_hash = torrent.info_hash,
                                .peer_id = self->peer_id_,
                                .port = self->port_,
                                .key = self->key_};
        set_stats(request, torrent.stats().value_or(TrackerStats()));
        if (!registration.last_accepted) {
            request.event = AnnounceEvent::started;
        } else if (registration.last_accepted->left > 0 && request.left == 0 && request.downloaded > 0) {
            request.event = AnnounceEvent::completed;
        }

        const auto response = co_await self->announce(tracker, request);
        if (!response) {
            self->log_failure(tracker, response.error());
            const auto delay = backoff.next().value_or(retry_delays.max_delay);
            co_await net::sleep_for(delay);
            continue;
        }
        registration.last_accepted = request;
        backoff.reset();
        const auto shortest = response->peers.empty() ? min_interval_without_peers : min_interval;
        const auto soonest = net::time_after(std::max(patience, response->min_interval));
        const auto next = net::time_after(
            torrent.interval.value_or(std::clamp(response->interval, shortest, max_interval)));
        const std::size_t count = std::min(response->peers.size(), max_peers_per_announce);
        for (const Endpoint& peer : std::span(response->peers).first(count)) co_await peers.send(peer);
        const auto is_whole = request.left > 0 ? torrent.becomes_whole : nullptr;
        const auto first = co_await net::race(wait_for(is_whole, net::now(), next),
                                              wait_for(torrent.lacks_peers, soonest, next));
        const bool lacks_peers = first.index() == 1 && std::get<1>(first);
        if (lacks_peers) {
            patience *= 2;
        } else {  // beyond the interval nobody has asked whether the reader still waits
            patience = soonest < next ? min_interval : std::max(min_interval, patience / 2);
        }
    }
}

net::Task<> TrackerClient::announce_stop(std::shared_ptr<TrackerClient> self, Url tracker,
                                         TrackedTorrent torrent, AnnounceRequest request,
                                         [[maybe_unused]] std::shared_ptr<Unfinished> unfinished) {
    co_await net::race(net::sleep_for(stop_delay), self->leaving_.cancelled());
    const std::pair key(request.info_hash, tracker);
    if (self->running_.with([&](const auto& running) { return running.contains(key); })) co_return;

    if (const auto stats = torrent.stats()) set_stats(request, *stats);
    request.event = AnnounceEvent::stopped;
    const auto response = co_await net::with_timeout(stop_announce_timeout, self->announce(tracker, request));
    if (!response) self->log_failure(tracker, response.error());
}

net::Task<> TrackerClient::take_leave() {
    leaving_.cancel();
    for (;;) {
        auto finished = finished_.wait();
        if (unfinished_ == 0) co_return;
        co_await finished;
    }
}

net::Task<Result<AnnounceResponse>> TrackerClient::announce(Url tracker, AnnounceRequest request) {
    if (tracker.scheme() == "udp") co_return co_await udp_->announce(std::move(tracker), request);
    const auto slot = co_await http_slots_.acquire();
    co_return co_await announce_over_http(http_, std::move(tracker), request);
}

}  // namespace qv::engine
