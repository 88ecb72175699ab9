// The receiving half of a connection: puts packets back in order and holds their bytes until they are read.
#pragma once

#include <deque>
#include <span>

#include "engine/torrent/utp/packet.h"

namespace qv::engine::utp {

class ReceiveWindow {
public:
    static constexpr std::size_t capacity = std::size_t{1} << 20;

    // The first packet to come is the one after `ack_nr`.
    explicit ReceiveWindow(SequenceNumber ack_nr = 0) : ack_nr_(ack_nr) {}

    // Takes a DATA or FIN packet. Drops one that is known already, too far ahead, or finds no space.
    void receive(const Packet& packet);

    std::size_t read(std::span<std::uint8_t> buffer);
    // Also what came out of order: the peer sends that again.
    void discard();

    // Whether the FIN, and everything before it, has arrived.
    bool is_complete() const { return complete_; }

    // What the header of a packet says about this half.
    SequenceNumber ack_nr() const { return ack_nr_; }
    std::size_t free_space() const;
    Bytes selective_ack() const;
    bool has_gaps() const { return !ahead_.empty(); }

private:
    struct Segment {
        Bytes payload;
        bool fin = false;
    };

    void append(ByteView payload, bool fin);

    SequenceNumber ack_nr_;
    bool complete_ = false;
    std::deque<std::uint8_t> readable_;
    std::deque<std::optional<Segment>> ahead_;  // from ack_nr_ + 1, which is missing, to the latest received
    std::size_t ahead_bytes_ = 0;
};

}  // namespace qv::engine::utp
