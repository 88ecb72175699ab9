// Announces to UDP trackers (BEP 15). One socket serves all trackers and torrents of a session.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "base/result.h"
#include "base/url.h"
#include "engine/torrent/trackers/announce.h"
#include "net/cancel.h"
#include "net/queue.h"
#include "net/udp.h"
#include "platform/locked.h"

namespace qv::engine {

class UdpTrackerClient {
public:
    // Receives on the socket until a moment after the token is cancelled.
    static std::shared_ptr<UdpTrackerClient> start(net::UdpSocket socket, const net::CancelToken& token);
    explicit UdpTrackerClient(net::UdpSocket socket) : socket_(std::move(socket)) {}

    // Asks the tracker over IPv4 and over IPv6, as far as it has such addresses, since each family has its
    // own peers; one answer is enough. A request that gets none is sent three times within 21 seconds. Any
    // number of tasks may announce at once; each keeps the client alive meanwhile.
    net::Task<Result<AnnounceResponse>> announce(Url tracker, AnnounceRequest request);

private:
    class Transaction;
    struct Waiting {
        Endpoint tracker;
        net::Sender<Bytes> responses;
    };
    struct Connection {
        std::uint64_t id = 0;
        net::Clock::time_point expires;
    };

    static net::Task<> receive_responses(std::shared_ptr<UdpTrackerClient> self);
    net::Task<Result<std::uint64_t>> connection_id(Endpoint tracker);
    net::Task<Result<AnnounceResponse>> announce_at(Endpoint tracker, AnnounceRequest request,
                                                    std::string url_data);

    net::UdpSocket socket_;
    platform::Locked<std::map<std::uint32_t, Waiting>> transactions_;
    platform::Locked<std::map<Endpoint, Connection>> connections_;
};

}  // namespace qv::engine
