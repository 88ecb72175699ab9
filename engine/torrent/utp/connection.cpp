#include "engine/torrent/utp/connection.h"

#include <cerrno>
#include <utility>

namespace qv::engine::utp {

namespace {

// With timeouts that double, a SYN is given up after 15 s and data after about half a minute of silence.
constexpr unsigned max_syn_retransmissions = 3;
constexpr unsigned max_retransmissions = 5;

constexpr std::chrono::seconds handshake_timeout{10};
constexpr std::chrono::seconds linger_time{30};

std::uint32_t microseconds_of(TimePoint time) {
    return static_cast<std::uint32_t>(
        std::chrono::floor<std::chrono::microseconds>(time.time_since_epoch()).count());
}

}  // namespace

Connection Connection::dial(std::uint16_t receive_id, SequenceNumber first_seq_nr) {
    Connection connection(Phase::syn_sent, receive_id + 1, first_seq_nr);
    connection.sending_.queue_syn();
    return connection;
}

Connection Connection::answer(const Packet& syn, SequenceNumber first_seq_nr, TimePoint now) {
    Connection connection(Phase::syn_received, syn.connection_id, first_seq_nr);
    connection.receiving_ = ReceiveWindow(syn.seq_nr);
    connection.handshake_deadline_ = now + handshake_timeout;
    connection.receive(syn, now);
    return connection;
}

// --- Packets that arrive --------------------------------------------------------------------------

void Connection::receive(const Packet& packet, TimePoint now) {
    if (failure_) return;
    if (packet.type == PacketType::reset) return receive_reset(packet);
    if (packet.type == PacketType::syn) {
        if (phase_ != Phase::syn_received) return;
        peer_delay_ = microseconds_of(now) - packet.timestamp;
        ack_due_ = true;  // again, if our answer was lost
        return;
    }
    if (!sending_.is_plausible_ack(packet.ack_nr)) return;
    if (!is_established() && !completes_handshake(packet)) return;

    unanswered_timeouts_ = 0;
    peer_delay_ = microseconds_of(now) - packet.timestamp;
    sending_.receive(packet, now);
    if (packet.type == PacketType::state) return;
    receiving_.receive(packet);
    if (close_deadline_) receiving_.discard();
    ack_due_ = true;
}

void Connection::receive_reset(const Packet& reset) {
    // A peer that has forgotten us echoes the number of our packet, which in an ack is the next one.
    if (reset.ack_nr != sending_.next_seq_nr() && !sending_.is_plausible_ack(reset.ack_nr)) return;
    abort(Error::from_system(phase_ == Phase::syn_sent ? ECONNREFUSED : ECONNRESET));
}

bool Connection::completes_handshake(const Packet& packet) {
    if (sequence_distance(packet.ack_nr, sending_.next_seq_nr()) != 1) return false;
    if (phase_ == Phase::syn_sent) {
        if (packet.type != PacketType::state) return false;
        // An ack uses no number up: the peer's first data will have this one.
        receiving_ = ReceiveWindow(packet.seq_nr - 1);
        ack_due_ = true;
    }
    phase_ = Phase::established;
    handshake_deadline_ = TimePoint::max();
    return true;
}

// --- Packets that leave ---------------------------------------------------------------------------

bool Connection::poll(TimePoint now, Bytes& datagram) {
    check_deadlines(now);
    if (failure_) return false;
    // Data carries the ack along, but has no space for a selective one.
    if (!ack_due_ || !receiving_.has_gaps()) {
        if (const auto packet = sending_.next_packet(now)) {
            write_datagram(*packet, now, datagram);
            return true;
        }
    }
    if (!ack_due_ && !is_window_update_due()) return false;
    const Bytes selective_ack = receiving_.selective_ack();
    write_datagram(
        {.type = PacketType::state, .seq_nr = sending_.seq_nr_for_ack(), .selective_ack = selective_ack}, now,
        datagram);
    return true;
}

bool Connection::is_window_update_due() const {
    return receiving_.free_space() >= advertised_window_ + ReceiveWindow::capacity / 4;
}

void Connection::write_datagram(Packet packet, TimePoint now, Bytes& datagram) {
    ack_due_ = false;
    advertised_window_ = receiving_.free_space();
    // The SYN alone names the id that we receive under.
    packet.connection_id = packet.type == PacketType::syn ? send_id_ - 1 : send_id_;
    packet.timestamp = microseconds_of(now);
    packet.timestamp_difference = peer_delay_;
    packet.window_size = static_cast<std::uint32_t>(advertised_window_);
    packet.ack_nr = receiving_.ack_nr();
    write_packet(packet, datagram);
}

TimePoint Connection::deadline() const {
    return std::min({sending_.deadline(), handshake_deadline_, close_deadline_.value_or(TimePoint::max())});
}

void Connection::check_deadlines(TimePoint now) {
    if (now >= sending_.deadline() &&
        unanswered_timeouts_++ < (is_established() ? max_retransmissions : max_syn_retransmissions))
        sending_.on_timeout();
    if (now >= deadline()) abort(Error::from_system(ETIMEDOUT));
}

// --- The user's side ------------------------------------------------------------------------------

Result<std::size_t> Connection::write(ByteView bytes) {
    if (failure_) return fail(*failure_);
    if (finished_) return fail_system(EPIPE);
    return is_established() ? sending_.write(bytes) : 0;
}

void Connection::finish() {
    if (is_established() && !std::exchange(finished_, true)) sending_.queue_fin();
}

void Connection::close(TimePoint now) {
    if (!is_established()) return abort(Error::from_system(ECONNABORTED));
    finish();
    receiving_.discard();
    close_deadline_ = now + linger_time;
}

void Connection::abort(Error reason) {
    if (!failure_) failure_ = std::move(reason);
}

}  // namespace qv::engine::utp
