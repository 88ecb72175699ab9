// All uTP connections of one UDP port: sorts datagrams to them, answers new ones, and knows whose turn it is
// to send. Like a Connection it has no socket, no clock and no lock.
#pragma once

#include <map>
#include <memory>

#include "base/address.h"
#include "engine/torrent/utp/connection.h"
#include "net/sync.h"

namespace qv::engine::utp {

class Multiplexer {
public:
    // Incoming connections that were not accepted yet, also half-open ones. Further SYNs go unanswered.
    static constexpr std::size_t max_backlog = 256;

    struct Channel;
    using Agenda = std::multimap<TimePoint, std::shared_ptr<Channel>>;

    struct Channel {
        const Endpoint peer;
        const std::uint16_t receive_id;
        Connection connection;  // after changing it, call touch()
        net::Notify changed{};  // for those who wait for the connection

        // The multiplexer's own.
        bool half_open = false;
        std::optional<Agenda::iterator> turn{};  // nothing once it has ended
    };

    std::shared_ptr<Channel> dial(const Endpoint& peer, TimePoint now);
    // The next incoming connection whose handshake is complete, or null.
    std::shared_ptr<Channel> accept();
    bool can_accept() const { return !unaccepted_.empty(); }

    // Lets the channel send what has become due.
    void touch(Channel& channel, TimePoint now);

    void receive(ByteView datagram, const Endpoint& from, TimePoint now);

    struct Destination {
        Endpoint peer;
        std::shared_ptr<Channel> channel;  // null for the reset of an unknown connection
    };
    // Writes the next datagram to send, if one is due. Connections take turns.
    std::optional<Destination> poll(TimePoint now, Bytes& datagram);
    // When poll() may have something again without another call.
    TimePoint deadline() const { return agenda_.empty() ? TimePoint::max() : agenda_.begin()->first; }

    void abort_all(const Error& reason);

private:
    using Key = std::pair<Endpoint, std::uint16_t>;  // the peer, and the id that we receive under

    std::shared_ptr<Channel> add(const Endpoint& peer, std::uint16_t receive_id, Connection connection,
                                 TimePoint now);
    void remove(Channel& channel);
    void schedule(Channel& channel, TimePoint time);
    std::shared_ptr<Channel> find(const Packet& packet, const Endpoint& from) const;
    void receive_unknown(const Packet& packet, const Endpoint& from, TimePoint now);

    std::map<Key, std::shared_ptr<Channel>> channels_;
    Agenda agenda_;
    std::deque<std::shared_ptr<Channel>> unaccepted_;
    std::size_t half_open_count_ = 0;
    std::deque<std::pair<Endpoint, Packet>> resets_;
};

}  // namespace qv::engine::utp
