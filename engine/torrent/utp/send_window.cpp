#include "engine/torrent/utp/send_window.h"

#include <algorithm>
#include <utility>

namespace qv::engine::utp {

namespace {

constexpr unsigned reordering_threshold = 3;

// Peers keep about a thousand packets that come out of order.
constexpr std::size_t max_unacknowledged_packets = 1000;

}  // namespace

std::size_t SendWindow::write(ByteView bytes) {
    const std::size_t count = std::min(bytes.size(), capacity - unsent_.size());
    unsent_.insert(unsent_.end(), bytes.data(), bytes.data() + count);
    return count;
}

// --- Sending --------------------------------------------------------------------------------------

std::optional<Packet> SendWindow::next_packet(TimePoint now) {
    if (!deadline_ && !is_drained()) deadline_ = now + rtt_.timeout(timeouts_in_a_row_);
    const auto index = next_to_send();
    if (!index) return std::nullopt;
    Segment& segment = sent_[*index];
    segment.fate = Fate::in_flight;
    segment.transmission = ++transmissions_;
    segment.sent_at = now;
    bytes_in_flight_ += segment.payload.size();
    return Packet{.type = segment.type,
                  .seq_nr = static_cast<SequenceNumber>(oldest_ + *index),
                  .payload = segment.payload};
}

std::optional<std::size_t> SendWindow::next_to_send() {
    if (lost_count_ > 0) {
        const auto lost = std::ranges::find(sent_, Fate::lost, &Segment::fate);
        // The oldest goes at once: everything else waits for it.
        probe_due_ |= lost == sent_.begin() && !lost->retransmitted;
        if (!may_send(lost->payload.size())) return std::nullopt;
        lost->retransmitted = true;
        --lost_count_;
        return lost - sent_.begin();
    }
    if (unsent_.empty() && !control_) {
        window_limited_ = false;
        return std::nullopt;
    }
    const std::size_t size = std::min(unsent_.size(), max_payload_size);
    if (sent_.size() == max_unacknowledged_packets || !may_send(size)) return std::nullopt;
    cut_segment(size);
    return sent_.size() - 1;
}

bool SendWindow::may_send(std::size_t size) {
    if (std::exchange(probe_due_, false) || size == 0) return true;
    window_limited_ = bytes_in_flight_ + size > congestion_.window();
    return !window_limited_ && bytes_in_flight_ + size <= peer_window_;
}

// Of no bytes: the SYN or the FIN.
void SendWindow::cut_segment(std::size_t size) {
    const auto end = unsent_.begin() + static_cast<std::ptrdiff_t>(size);
    const PacketType type = size > 0 ? PacketType::data : std::exchange(control_, std::nullopt).value();
    fin_sent_ = type == PacketType::fin;
    sent_.push_back({.type = type, .payload = Bytes(unsent_.begin(), end)});
    unsent_.erase(unsent_.begin(), end);
}

// --- Acknowledgements -----------------------------------------------------------------------------

bool SendWindow::is_plausible_ack(SequenceNumber ack_nr) const {
    // Packets overtake each other, so an old ack is plausible too.
    return sequence_distance(ack_nr, next_seq_nr()) > 0 &&
           sequence_distance(ack_nr, oldest_) <= static_cast<int>(max_unacknowledged_packets);
}

void SendWindow::receive(const Packet& packet, TimePoint now) {
    if (packet.timestamp_difference != 0) congestion_.on_delay_sample(packet.timestamp_difference, now);
    const int newly_acked = sequence_distance(oldest_, packet.ack_nr) + 1;
    if (newly_acked < 0) return;

    const bool same_window = std::exchange(peer_window_, packet.window_size) == packet.window_size;
    acknowledge(static_cast<std::size_t>(newly_acked), packet.selective_ack, now);
    detect_losses();

    if (newly_acked > 0) {
        duplicate_acks_ = 0;
        timeouts_in_a_row_ = 0;
        deadline_.reset();
    } else if (packet.type == PacketType::state && packet.selective_ack.empty() && same_window &&
               !sent_.empty()) {
        if (++duplicate_acks_ == reordering_threshold) on_congestion_loss(sent_.front());
    }
}

void SendWindow::acknowledge(std::size_t count, ByteView selective_ack, TimePoint now) {
    const std::size_t in_flight_before = bytes_in_flight_;
    for (; count > 0; --count, ++oldest_) {
        mark_acked(sent_.front(), now);
        sent_.pop_front();
    }
    for (std::size_t bit = 0; bit < 8 * selective_ack.size() && bit + 1 < sent_.size(); ++bit) {
        if ((selective_ack[bit / 8] >> (bit % 8) & 1) != 0) mark_acked(sent_[bit + 1], now);
    }
    if (bytes_in_flight_ < in_flight_before)
        congestion_.on_acked(in_flight_before - bytes_in_flight_, window_limited_);
}

void SendWindow::mark_acked(Segment& segment, TimePoint now) {
    const Fate before = std::exchange(segment.fate, Fate::acked);
    if (before == Fate::lost) --lost_count_;
    if (before != Fate::in_flight) return;
    bytes_in_flight_ -= segment.payload.size();

    const Duration elapsed = now - segment.sent_at;
    if (!segment.retransmitted) rtt_.add_sample(elapsed);
    // An ack that comes sooner than any round trip is for an earlier transmission (RFC 8985).
    if (elapsed >= rtt_.minimum()) latest_arrived_ = std::max(latest_arrived_, segment.transmission);
}

// --- Losses ---------------------------------------------------------------------------------------

void SendWindow::detect_losses() {
    for (Segment& segment : sent_) {
        if (segment.transmission + reordering_threshold <= latest_arrived_) {
            on_congestion_loss(segment);
        } else if (!segment.retransmitted) {
            break;  // all behind it were sent later still
        }
    }
}

void SendWindow::on_congestion_loss(Segment& segment) {
    if (segment.fate != Fate::in_flight) return;
    mark_lost(segment);
    if (segment.transmission <= recovery_until_) return;
    recovery_until_ = transmissions_;
    congestion_.on_loss();
}

void SendWindow::mark_lost(Segment& segment) {
    segment.fate = Fate::lost;
    bytes_in_flight_ -= segment.payload.size();
    ++lost_count_;
}

void SendWindow::on_timeout() {
    // A probe that a full peer has dropped says nothing about the network.
    if (timeouts_in_a_row_ == 0 && bytes_in_flight_ > 0 && peer_window_ >= max_payload_size)
        congestion_.on_timeout();
    for (Segment& segment : sent_) {
        if (segment.fate == Fate::in_flight) mark_lost(segment);
    }
    // A peer may drop what it acknowledged selectively, and must then be sent it again.
    if (!sent_.empty() && sent_.front().fate == Fate::acked) {
        sent_.front().fate = Fate::lost;
        ++lost_count_;
    }
    recovery_until_ = transmissions_;
    ++timeouts_in_a_row_;
    deadline_.reset();
    probe_due_ = true;
}

}  // namespace qv::engine::utp
