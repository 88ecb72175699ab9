// The sending half of a connection: cuts written bytes into packets, keeps each until it is acknowledged, and
// sends it again when it is lost, at the pace that LEDBAT and the peer's window allow.
//
// A packet is lost when three that were sent after it have arrived (as in RFC 9002, which also finds a lost
// retransmission), when the ack before it comes three times over, or at the retransmission timeout.
#pragma once

#include <deque>

#include "engine/torrent/utp/ledbat.h"
#include "engine/torrent/utp/rtt_estimator.h"

namespace qv::engine::utp {

class SendWindow {
public:
    // Of the bytes that were written and not sent yet.
    static constexpr std::size_t capacity = std::size_t{256} << 10;

    explicit SendWindow(SequenceNumber first) : oldest_(first) {}

    void queue_syn() { control_ = PacketType::syn; }
    // Returns how many of the bytes found space.
    std::size_t write(ByteView bytes);
    // The FIN follows what was written. Once only.
    void queue_fin() { control_ = PacketType::fin; }

    // Whether everything queued has been acknowledged.
    bool is_drained() const { return sent_.empty() && unsent_.empty() && !control_; }
    SequenceNumber next_seq_nr() const { return static_cast<SequenceNumber>(oldest_ + sent_.size()); }

    // What an ack says in its place. No number may lie beyond the FIN's: peers would ignore the ack, and keep
    // their end open.
    SequenceNumber seq_nr_for_ack() const { return fin_sent_ ? next_seq_nr() - 1 : next_seq_nr(); }

    // Whether a peer that really receives our packets could have sent this ack_nr.
    bool is_plausible_ack(SequenceNumber ack_nr) const;
    // Takes the acks, the window and the delay of a packet whose ack_nr is plausible.
    void receive(const Packet& packet, TimePoint now);

    // The type, number and payload of the next packet, if one may go now. Valid until the next call of
    // anything.
    std::optional<Packet> next_packet(TimePoint now);

    // When on_timeout is due, as of the last next_packet; the end of time while nothing waits.
    TimePoint deadline() const { return deadline_.value_or(TimePoint::max()); }
    void on_timeout();

private:
    enum class Fate : std::uint8_t { in_flight, lost, acked };

    struct Segment {
        PacketType type = PacketType::data;
        Bytes payload;
        Fate fate = Fate::in_flight;
        bool retransmitted = false;
        std::uint64_t transmission = 0;  // the serial number of its last one
        TimePoint sent_at;
    };

    bool may_send(std::size_t size);
    std::optional<std::size_t> next_to_send();
    void cut_segment(std::size_t size);
    void acknowledge(std::size_t count, ByteView selective_ack, TimePoint now);
    void mark_acked(Segment& segment, TimePoint now);
    void mark_lost(Segment& segment);
    void on_congestion_loss(Segment& segment);
    void detect_losses();

    std::deque<std::uint8_t> unsent_;
    std::optional<PacketType> control_;  // a SYN or FIN not sent yet
    std::deque<Segment> sent_;           // from oldest_, the first that is not acknowledged
    SequenceNumber oldest_;
    bool fin_sent_ = false;
    std::size_t bytes_in_flight_ = 0;
    std::size_t lost_count_ = 0;

    std::uint64_t transmissions_ = 0;
    std::uint64_t latest_arrived_ = 0;  // the last transmission known to have arrived
    std::uint64_t recovery_until_ = 0;  // losses up to this transmission have shrunk the window already
    unsigned duplicate_acks_ = 0;

    Ledbat congestion_;
    bool window_limited_ = false;
    std::size_t peer_window_ = 0;

    RttEstimator rtt_;
    std::optional<TimePoint> deadline_;
    unsigned timeouts_in_a_row_ = 0;
    bool probe_due_ = false;  // after a timeout one packet goes whatever the windows say
};

}  // namespace qv::engine::utp
