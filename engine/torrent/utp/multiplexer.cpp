#include "engine/torrent/utp/multiplexer.h"

#include "platform/random.h"

namespace qv::engine::utp {

namespace {

// A reset is a courtesy: in a flood they are left out.
constexpr std::size_t max_waiting_resets = 64;

// Ends that linger count too, so a peer that comes and goes cannot pile them up.
constexpr std::size_t max_channels_for_incoming = 4096;

std::uint16_t random_u16() { return platform::random_number<std::uint16_t>(); }

}  // namespace

std::shared_ptr<Multiplexer::Channel> Multiplexer::dial(const Endpoint& peer, TimePoint now) {
    const Endpoint unmapped{peer.address.unmapped(), peer.port, peer.scope};  // as its packets will name it
    std::uint16_t receive_id = random_u16();
    while (channels_.contains({unmapped, receive_id})) ++receive_id;
    return add(unmapped, receive_id, Connection::dial(receive_id, random_u16()), now);
}

std::shared_ptr<Multiplexer::Channel> Multiplexer::accept() {
    if (unaccepted_.empty()) return nullptr;
    auto channel = std::move(unaccepted_.front());
    unaccepted_.pop_front();
    return channel;
}

std::shared_ptr<Multiplexer::Channel> Multiplexer::add(const Endpoint& peer, std::uint16_t receive_id,
                                                       Connection connection, TimePoint now) {
    auto channel = std::make_shared<Channel>(Channel{peer, receive_id, std::move(connection)});
    channels_.emplace(Key(peer, receive_id), channel);
    channel->turn = agenda_.emplace(now, channel);
    return channel;
}

// The caller holds the channel.
void Multiplexer::remove(Channel& channel) {
    if (std::exchange(channel.half_open, false)) --half_open_count_;
    agenda_.erase(std::exchange(channel.turn, std::nullopt).value());
    channels_.erase({channel.peer, channel.receive_id});
    channel.changed.notify_all();
}

// Behind all others that are due at the same time.
void Multiplexer::schedule(Channel& channel, TimePoint time) {
    auto entry = agenda_.extract(channel.turn.value());
    entry.key() = time;
    channel.turn = agenda_.insert(std::move(entry));
}

void Multiplexer::touch(Channel& channel, TimePoint now) {
    if (channel.turn && (*channel.turn)->first > now) schedule(channel, now);
}

void Multiplexer::receive(ByteView datagram, const Endpoint& from, TimePoint now) {
    const auto packet = parse_packet(datagram);
    if (!packet) return;
    const auto channel = find(*packet, from);
    if (!channel) return receive_unknown(*packet, from, now);

    channel->connection.receive(*packet, now);
    if (channel->half_open && channel->connection.is_established()) {
        channel->half_open = false;
        --half_open_count_;
        unaccepted_.push_back(channel);
    }
    touch(*channel, now);
    channel->changed.notify_all();
}

std::shared_ptr<Multiplexer::Channel> Multiplexer::find(const Packet& packet, const Endpoint& from) const {
    const auto receiving_under = [&](int id) {
        const auto found = channels_.find({from, static_cast<std::uint16_t>(id)});
        return found == channels_.end() ? nullptr : found->second;
    };
    const int id = packet.connection_id;
    if (packet.type == PacketType::syn) return receiving_under(id + 1);
    if (auto channel = receiving_under(id); channel || packet.type != PacketType::reset) return channel;
    // A peer that has forgotten the connection knows only the id that we send with.
    for (const int neighbour : {id - 1, id + 1}) {
        if (auto channel = receiving_under(neighbour); channel && channel->connection.send_id() == id)
            return channel;
    }
    return nullptr;
}

void Multiplexer::receive_unknown(const Packet& packet, const Endpoint& from, TimePoint now) {
    if (packet.type == PacketType::syn) {
        if (half_open_count_ + unaccepted_.size() >= max_backlog ||
            channels_.size() >= max_channels_for_incoming)
            return;
        add(from, packet.connection_id + 1, Connection::answer(packet, random_u16(), now), now)->half_open =
            true;
        ++half_open_count_;
    } else if (packet.type != PacketType::reset && resets_.size() < max_waiting_resets) {
        resets_.emplace_back(from, Packet{.type = PacketType::reset,
                                          .connection_id = packet.connection_id,
                                          .ack_nr = packet.seq_nr});
    }
}

std::optional<Multiplexer::Destination> Multiplexer::poll(TimePoint now, Bytes& datagram) {
    if (!resets_.empty()) {
        const auto [peer, reset] = resets_.front();
        resets_.pop_front();
        write_packet(reset, datagram);
        return Destination{peer};
    }
    while (deadline() <= now) {
        const auto channel = agenda_.begin()->second;
        if (channel->connection.poll(now, datagram)) {
            schedule(*channel, now);
            return Destination{channel->peer, channel};
        }
        if (channel->connection.has_ended()) {
            remove(*channel);
        } else {
            schedule(*channel, channel->connection.deadline());
            channel->changed.notify_all();  // what was sent has made space for a writer
        }
    }
    return std::nullopt;
}

void Multiplexer::abort_all(const Error& reason) {
    while (!channels_.empty()) {
        const auto channel = channels_.begin()->second;
        channel->connection.abort(reason);
        remove(*channel);
    }
    unaccepted_.clear();
}

}  // namespace qv::engine::utp
