#include "engine/torrent/trackers/udp_tracker_client.h"

#include <fmt/core.h>

#include <algorithm>
#include <array>

#include "engine/torrent/trackers/udp_tracker_packets.h"
#include "net/race.h"
#include "net/resolve.h"
#include "net/runtime.h"
#include "platform/log.h"
#include "platform/random.h"

namespace qv::engine {
namespace {

using namespace std::chrono_literals;

// Shorter than the 15 s × 2^n of BEP 15: a viewer waits for the first peers, and the caller backs off.
constexpr std::array response_timeouts{3s, 6s, 12s};
constexpr auto connection_id_lifetime = 60s;
// How long the answer of one address family waits for that of the other.
constexpr auto other_family_wait = 500ms;
constexpr std::size_t max_response_size = 8192;

std::string url_data_of(const Url& tracker) {
    if (const auto query = tracker.query()) return fmt::format("{}?{}", tracker.path(), *query);
    return std::string(tracker.path());
}

// Adds one family's peers to `merged`. Ends a moment after a success, and never after a failure while the
// other family may still succeed.
net::Task<> merge_response(net::Task<Result<AnnounceResponse>> announce,
                           std::optional<Result<AnnounceResponse>>& merged) {
    auto response = co_await std::move(announce);
    const bool is_last = merged.has_value();
    if (merged && *merged) {
        if (response) std::ranges::copy(response->peers, std::back_inserter((*merged)->peers));
    } else {
        merged = std::move(response);
    }
    if (is_last) co_return;
    const auto until = *merged ? net::time_after(other_family_wait) : net::Clock::time_point::max();
    co_await net::sleep_until(until);
}

// A "stopped" may need a new connection id first, which is a response to wait for.
net::Task<> wait_for_last_announces(net::CancelToken token) {
    co_await token.cancelled();
    co_await net::sleep_for(stop_announce_timeout);
}

net::Task<> run_past_the_end(net::Task<> receiving, net::CancelToken token) {
    co_await net::race(std::move(receiving), wait_for_last_announces(std::move(token)));
}

}  // namespace

// One request's place in the table, through which the receiving task hands it its response.
class UdpTrackerClient::Transaction {
public:
    Transaction(UdpTrackerClient& client, const Endpoint& tracker) : client_(client), tracker_(tracker) {
        client_.transactions_.with([&](auto& transactions) {
            do {
                id_ = platform::random_number<std::uint32_t>();
            } while (transactions.contains(id_));
            transactions.emplace(id_, Waiting{tracker, responses_.sender});
        });
    }
    Transaction(Transaction&&) = delete;
    ~Transaction() {
        client_.transactions_.with([&](auto& transactions) { transactions.erase(id_); });
    }

    std::uint32_t id() const { return id_; }

    net::Task<Result<Bytes>> exchange(Bytes request) {
        for (const auto timeout : response_timeouts) {
            QV_CO_TRY(co_await client_.socket_.send(request, tracker_));
            auto response = co_await net::with_timeout(timeout, responses_.receiver.receive());
            if (response && *response) co_return **std::move(response);
        }
        co_return fail("tracker did not answer", ErrorKind::timed_out);
    }

private:
    UdpTrackerClient& client_;
    Endpoint tracker_;
    std::uint32_t id_ = 0;
    net::Queue<Bytes> responses_{1};
};

std::shared_ptr<UdpTrackerClient> UdpTrackerClient::start(net::UdpSocket socket,
                                                          const net::CancelToken& token) {
    auto client = std::make_shared<UdpTrackerClient>(std::move(socket));
    net::spawn(run_past_the_end(receive_responses(client), token));
    return client;
}

net::Task<> UdpTrackerClient::receive_responses(std::shared_ptr<UdpTrackerClient> self) {
    Bytes buffer(max_response_size);
    for (;;) {
        const auto datagram = co_await self->socket_.receive(buffer);
        if (!datagram) {
            platform::log_debug(tracker_log_target, "error receiving: {}", datagram.error().message());
            continue;
        }
        const ByteView response = ByteView(buffer).first(datagram->size);
        const auto id = udp_tracker::transaction_id_of(response);
        if (!id) continue;
        self->transactions_.with([&](auto& transactions) {
            const auto found = transactions.find(*id);
            if (found == transactions.end() || found->second.tracker != datagram->from) return;
            found->second.responses.push(Bytes(response.begin(), response.end()));
        });
    }
}

net::Task<Result<std::uint64_t>> UdpTrackerClient::connection_id(Endpoint tracker) {
    const auto known = connections_.with([&](auto& connections) -> std::optional<std::uint64_t> {
        std::erase_if(connections,
                      [now = net::now()](const auto& entry) { return entry.second.expires <= now; });
        const auto found = connections.find(tracker);
        if (found == connections.end()) return std::nullopt;
        return found->second.id;
    });
    if (known) co_return *known;

    Transaction transaction(*this, tracker);
    QV_CO_TRY(const Bytes response,
              co_await transaction.exchange(udp_tracker::encode_connect(transaction.id())));
    QV_CO_TRY(const auto id, udp_tracker::parse_connect_response(response));
    connections_.with([&](auto& connections) {
        connections[tracker] = Connection{id, net::time_after(connection_id_lifetime)};
    });
    co_return id;
}

net::Task<Result<AnnounceResponse>> UdpTrackerClient::announce_at(Endpoint tracker, AnnounceRequest request,
                                                                  std::string url_data) {
    QV_CO_TRY(const auto connection, co_await connection_id(tracker));
    Transaction transaction(*this, tracker);
    Bytes packet = udp_tracker::encode_announce(connection, transaction.id(), request, url_data);
    QV_CO_TRY(const Bytes response, co_await transaction.exchange(std::move(packet)));
    co_return udp_tracker::parse_announce_response(response, tracker.address.is_v6());
}

net::Task<Result<AnnounceResponse>> UdpTrackerClient::announce(Url tracker, AnnounceRequest request) {
    const auto port = tracker.port();
    if (!port) co_return fail("missing port", ErrorKind::invalid_input);
    const auto address = tracker.address();
    std::string host = address ? address->unmapped().text() : std::string(tracker.host());
    QV_CO_TRY(const auto endpoints, co_await net::resolve(std::move(host), *port));

    const std::string url_data = url_data_of(tracker);
    const Endpoint first = endpoints.front();
    const auto other = std::ranges::find(endpoints, !first.address.is_v4(),
                                         [](const Endpoint& endpoint) { return endpoint.address.is_v4(); });
    if (other == endpoints.end()) co_return co_await announce_at(first, request, url_data);

    std::optional<Result<AnnounceResponse>> merged;
    co_await net::race(merge_response(announce_at(first, request, url_data), merged),
                       merge_response(announce_at(*other, request, url_data), merged));
    co_return *std::move(merged);
}

}  // namespace qv::engine
