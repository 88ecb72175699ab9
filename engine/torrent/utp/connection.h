// One uTP connection (BEP 29) as a state machine: packets, bytes and the time go in, packets and bytes come
// out. It has no socket, no clock and no lock.
//
// After each call that changes something, and at deadline(), call poll() until it returns false.
#pragma once

#include "base/result.h"
#include "engine/torrent/utp/receive_window.h"
#include "engine/torrent/utp/send_window.h"

namespace qv::engine::utp {

class Connection {
public:
    // `first_seq_nr` is random: by acknowledging it a peer proves its address.
    static Connection dial(std::uint16_t receive_id, SequenceNumber first_seq_nr);
    static Connection answer(const Packet& syn, SequenceNumber first_seq_nr, TimePoint now);

    // The connection id in the packets that we send.
    std::uint16_t send_id() const { return send_id_; }
    // Whether the handshake was completed, whatever came after it.
    bool is_established() const { return phase_ == Phase::established; }
    // Why it has broken: refused, reset, timed out, or what abort() was given.
    const std::optional<Error>& failure() const { return failure_; }
    // Whether nothing will be sent or received any more.
    bool has_ended() const { return failure_ || (close_deadline_ && sending_.is_drained()); }
    bool peer_hung_up() const { return failure_ || receiving_.is_complete(); }

    void receive(const Packet& packet, TimePoint now);
    // Writes the next datagram to send, if one is due.
    bool poll(TimePoint now, Bytes& datagram);
    TimePoint deadline() const;

    // Return the number of bytes taken, at once. What had arrived before a failure can still be read.
    std::size_t read(std::span<std::uint8_t> buffer) { return receiving_.read(buffer); }
    Result<std::size_t> write(ByteView bytes);
    // Whether the peer has finished in good order: once read() returns 0, that was all.
    bool peer_finished() const { return receiving_.is_complete(); }

    // Nothing more will be written.
    void finish();
    // Nothing more will be read either. What was written is still delivered, for a limited time.
    void close(TimePoint now);
    void abort(Error reason);

private:
    enum class Phase : std::uint8_t { syn_sent, syn_received, established };

    Connection(Phase phase, std::uint16_t send_id, SequenceNumber first_seq_nr)
        : phase_(phase), send_id_(send_id), sending_(first_seq_nr) {}

    void receive_reset(const Packet& reset);
    bool completes_handshake(const Packet& packet);
    void check_deadlines(TimePoint now);
    bool is_window_update_due() const;
    void write_datagram(Packet packet, TimePoint now, Bytes& datagram);

    Phase phase_;
    std::uint16_t send_id_;
    SendWindow sending_;
    ReceiveWindow receiving_;
    std::optional<Error> failure_;
    bool finished_ = false;

    bool ack_due_ = false;
    std::size_t advertised_window_ = ReceiveWindow::capacity;
    std::uint32_t peer_delay_ = 0;  // the one-way delay of its last packet, to be echoed

    unsigned unanswered_timeouts_ = 0;
    TimePoint handshake_deadline_ = TimePoint::max();
    std::optional<TimePoint> close_deadline_;
};

}  // namespace qv::engine::utp
