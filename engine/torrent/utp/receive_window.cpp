#include "engine/torrent/utp/receive_window.h"

#include <algorithm>

namespace qv::engine::utp {

namespace {

// As many as one selective ack can tell of.
constexpr int max_packets_ahead = 252 * 8;

}  // namespace

void ReceiveWindow::receive(const Packet& packet) {
    const int gap = sequence_distance(ack_nr_, packet.seq_nr) - 1;
    if (complete_ || gap < 0 || gap > max_packets_ahead) return;
    const bool fin = packet.type == PacketType::fin;

    if (const auto index = static_cast<std::size_t>(gap); index > 0) {
        if (packet.payload.size() > free_space()) return;
        if (ahead_.size() <= index) ahead_.resize(index + 1);
        if (ahead_[index]) return;
        ahead_[index] = Segment{{packet.payload.begin(), packet.payload.end()}, fin};
        ahead_bytes_ += packet.payload.size();
        return;
    }

    // What waits ahead does not count here: it must never keep out the packet that it waits for.
    if (readable_.size() + packet.payload.size() > capacity) return;
    append(packet.payload, fin);
    while (!ahead_.empty() && ahead_.front()) {
        const Segment next = *std::move(ahead_.front());
        ahead_bytes_ -= next.payload.size();
        append(next.payload, next.fin);
    }
}

void ReceiveWindow::append(ByteView payload, bool fin) {
    readable_.insert(readable_.end(), payload.data(), payload.data() + payload.size());
    ++ack_nr_;
    if (!ahead_.empty()) ahead_.pop_front();
    if (!fin) return;
    complete_ = true;
    ahead_.clear();
    ahead_bytes_ = 0;
}

std::size_t ReceiveWindow::read(std::span<std::uint8_t> buffer) {
    const std::size_t count = std::min(buffer.size(), readable_.size());
    const auto end = readable_.begin() + static_cast<std::ptrdiff_t>(count);
    std::copy(readable_.begin(), end, buffer.data());
    readable_.erase(readable_.begin(), end);
    return count;
}

void ReceiveWindow::discard() {
    readable_.clear();
    ahead_.clear();
    ahead_bytes_ = 0;
}

std::size_t ReceiveWindow::free_space() const {
    return capacity - std::min(capacity, readable_.size() + ahead_bytes_);
}

Bytes ReceiveWindow::selective_ack() const {
    if (ahead_.empty()) return {};
    constexpr std::size_t word_bits = 32;
    const std::size_t bits = ahead_.size() - 1;
    Bytes mask((bits + word_bits - 1) / word_bits * (word_bits / 8));
    for (std::size_t bit = 0; bit < bits; ++bit) {
        if (ahead_[bit + 1]) mask[bit / 8] |= 1U << (bit % 8);
    }
    return mask;
}

}  // namespace qv::engine::utp
