// Two connections at the ends of a simulated link, in simulated time.
#include "engine/torrent/utp/connection.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

namespace qv::engine::utp {
namespace {

using namespace std::chrono_literals;

struct LinkProperties {
    Duration latency = 20ms;
    double bytes_per_second = 2e6;  // of a bottleneck whose queue never overflows
    double loss = 0;
    double duplication = 0;
    Duration jitter{};  // reorders
};

std::uint8_t byte_at(std::size_t offset) { return static_cast<std::uint8_t>(offset * 2654435761U >> 13); }

// One end: writes `to_write` bytes and finishes, and checks what it reads.
struct End {
    std::optional<Connection> connection;
    std::size_t to_write = 0;
    std::size_t written = 0;
    std::size_t read = 0;
    bool reads = true;
    Duration clock_offset{};

    std::multimap<TimePoint, Bytes> arriving;
    TimePoint link_free_at;
    Duration queuing_delay{};  // that its last packet met
    std::size_t bytes_sent = 0;

    void use() {
        std::array<std::uint8_t, 4096> buffer{};
        for (std::size_t count = 1; count > 0 && written < to_write; written += count) {
            const auto part = std::span(buffer).first(std::min<std::size_t>(to_write - written, 500));
            for (std::size_t i = 0; i < part.size(); ++i) part[i] = byte_at(written + i);
            count = connection->write(part).value_or(0);
        }
        if (written == to_write) connection->finish();
        for (std::size_t count = 0; reads && (count = connection->read(buffer)) > 0;) {
            for (const std::uint8_t byte : std::span(buffer).first(count)) ASSERT_EQ(byte, byte_at(read++));
        }
    }
};

class Simulation {
public:
    // Sequence numbers and timestamps wrap around soon after the start.
    Simulation(const LinkProperties& properties, unsigned seed = 1) : link(properties), random_(seed) {
        dialer.connection = Connection::dial(0xffff, 0xfff0);
        listener.clock_offset = std::chrono::microseconds(0xffff'0000);
    }

    // Until both ends have read everything, or for so long.
    void run(Duration limit) {
        for (const TimePoint end = now + limit; now < end;) {
            const TimePoint next = std::min({step(dialer, listener), step(listener, dialer),
                                             next_arrival(dialer), next_arrival(listener), end});
            if (is_complete()) return;
            now = std::max(now, std::min({next, next_arrival(dialer), next_arrival(listener)}));
        }
    }

    bool is_complete() const {
        return listener.connection && listener.connection->peer_finished() &&
               dialer.connection->peer_finished() && listener.read == dialer.to_write &&
               dialer.read == listener.to_write;
    }

    LinkProperties link;
    TimePoint now;
    End dialer;
    End listener;

private:
    static TimePoint next_arrival(const End& end) {
        return end.arriving.empty() ? TimePoint::max() : end.arriving.begin()->first;
    }
    bool chance(double probability) { return std::bernoulli_distribution(probability)(random_); }

    // Returns the end's deadline.
    TimePoint step(End& end, End& other) {
        const TimePoint local = now + end.clock_offset;
        while (next_arrival(end) <= now) {
            const Bytes datagram = end.arriving.extract(end.arriving.begin()).mapped();
            const Packet packet = parse_packet(datagram).value();
            if (end.connection) {
                end.connection->receive(packet, local);
            } else {
                end.connection = Connection::answer(packet, 0xff00, local);
            }
        }
        if (!end.connection) return TimePoint::max();
        end.use();
        for (Bytes datagram; end.connection->poll(local, datagram);) transmit(datagram, end, other);
        return end.connection->has_ended() ? TimePoint::max() : end.connection->deadline() - end.clock_offset;
    }

    void transmit(const Bytes& datagram, End& from, End& to) {
        from.bytes_sent += datagram.size();
        from.link_free_at = std::max(from.link_free_at, now);
        from.queuing_delay = from.link_free_at - now;
        from.link_free_at +=
            std::chrono::round<Duration>(1s * static_cast<double>(datagram.size()) / link.bytes_per_second);
        if (chance(link.loss)) return;
        do {
            const Duration jitter(
                std::uniform_int_distribution<Duration::rep>(0, link.jitter.count())(random_));
            to.arriving.emplace(from.link_free_at + link.latency + jitter, datagram);
        } while (chance(link.duplication));
    }

    std::mt19937 random_;
};

TEST(UtpConnection, DeliversEveryByteInOrderBothWaysOverBadLinks) {
    const LinkProperties links[] = {
        {},
        {.loss = 0.02},
        {.loss = 0.15},
        {.jitter = 30ms},
        {.duplication = 0.2},
        {.latency = 400ms, .loss = 0.05, .duplication = 0.05, .jitter = 100ms},
    };
    for (const LinkProperties& link : links) {
        for (unsigned seed = 0; seed < 4; ++seed) {
            Simulation simulation(link, seed);
            simulation.dialer.to_write = 400'000;
            simulation.listener.to_write = seed % 2 == 0 ? 400'000 : 1;
            simulation.run(10min);
            EXPECT_TRUE(simulation.is_complete()) << "link " << &link - links << ", seed " << seed;
        }
    }
}

TEST(UtpConnection, FillsTheLinkAndKeepsItsQueueAtTheTarget) {
    Simulation simulation({.bytes_per_second = 250'000});
    simulation.dialer.to_write = 100'000'000;
    simulation.run(20s);
    EXPECT_GT(simulation.listener.read, 250'000 * 20 * 0.95);
    EXPECT_NEAR(simulation.dialer.queuing_delay / 1ms, 100, 15);

    simulation.link.bytes_per_second /= 4;  // somebody else takes the rest
    simulation.run(20s);
    EXPECT_NEAR(simulation.dialer.queuing_delay / 1ms, 100, 30);
}

TEST(UtpConnection, ResendsOnlyWhatWasLostAndWithoutWaitingForTimeouts) {
    Simulation simulation({.latency = 5ms, .loss = 0.02});
    simulation.dialer.to_write = 2'000'000;
    simulation.run(1min);
    EXPECT_LT(simulation.now.time_since_epoch(), 5s) << "some 30 losses at 500 ms each would take 15 s";
    EXPECT_LT(simulation.dialer.bytes_sent, 2'000'000 * 1.06);
}

TEST(UtpConnection, AReaderThatPausesHoldsTheSenderBackAndLosesNothing) {
    Simulation simulation({});
    simulation.dialer.to_write = 3 * ReceiveWindow::capacity;
    simulation.listener.reads = false;
    simulation.run(10min);
    EXPECT_LT(simulation.dialer.bytes_sent, ReceiveWindow::capacity * 1.1);

    simulation.listener.reads = true;
    simulation.link.loss = 1;  // of the window update
    simulation.run(1ms);
    simulation.link.loss = 0;
    simulation.run(1min);
    EXPECT_TRUE(simulation.is_complete());
}

TEST(UtpConnection, GivesUpOnASilentPeer) {
    Simulation unanswered({.loss = 1});
    unanswered.run(16s);
    EXPECT_EQ(unanswered.dialer.connection->failure().value().kind(), ErrorKind::timed_out);

    Simulation cut({});
    cut.dialer.to_write = 100'000'000;
    cut.run(1s);
    cut.link.loss = 1;
    cut.run(20s);
    EXPECT_FALSE(cut.dialer.connection->failure());
    cut.run(20s);
    EXPECT_EQ(cut.dialer.connection->write("x").error().kind(), ErrorKind::timed_out);
}

TEST(UtpConnection, IgnoresPacketsFromSomebodyWhoDoesNotSeeOurs) {
    Connection connection = Connection::answer({.type = PacketType::syn, .seq_nr = 10}, 5000, {});
    connection.receive({.seq_nr = 11, .ack_nr = 4998, .payload = "x"}, {});
    EXPECT_FALSE(connection.is_established());
    connection.receive({.seq_nr = 11, .ack_nr = 4999, .payload = "a"}, {});
    connection.receive({.seq_nr = 12, .ack_nr = 5000, .payload = "x"}, {});
    connection.receive({.type = PacketType::reset, .ack_nr = 30000}, {});
    Bytes buffer(8);
    EXPECT_EQ(connection.read(buffer), 1U);
    EXPECT_FALSE(connection.failure());
}

TEST(UtpConnection, AcknowledgesThePeersFinWithoutANumberBeyondItsOwn) {
    Connection connection = Connection::answer({.type = PacketType::syn, .seq_nr = 10}, 5000, {});
    connection.receive({.type = PacketType::state, .seq_nr = 11, .ack_nr = 4999}, {});
    connection.close({});
    Bytes datagram;
    ASSERT_TRUE(connection.poll({}, datagram));
    EXPECT_EQ(parse_packet(datagram).value().type, PacketType::fin);
    connection.receive({.type = PacketType::fin, .seq_nr = 11, .ack_nr = 5000}, {});
    ASSERT_TRUE(connection.poll({}, datagram));
    EXPECT_EQ(parse_packet(datagram).value().ack_nr, 11);
    EXPECT_EQ(parse_packet(datagram).value().seq_nr, 5000);
    EXPECT_TRUE(connection.has_ended());
}

TEST(UtpConnection, HoldsNothingOfWhatAPeerSendsOnceItIsClosed) {
    Connection connection = Connection::answer({.type = PacketType::syn, .seq_nr = 10}, 5000, {});
    const Bytes payload(60'000);
    connection.receive({.seq_nr = 13, .ack_nr = 4999, .payload = payload}, {});
    connection.close({});
    connection.receive({.seq_nr = 14, .ack_nr = 4999, .payload = payload}, {});
    Bytes datagram;
    ASSERT_TRUE(connection.poll({}, datagram));
    EXPECT_EQ(parse_packet(datagram).value().window_size, ReceiveWindow::capacity);
}

TEST(UtpPacket, HasTheLayoutOfTheStandard) {
    const Bytes mask{5, 0, 0, 0};
    Bytes datagram;
    write_packet({PacketType::state, 0x0102, 0x03040506, 0x0708090a, 0x0b0c0d0e, 0x0f10, 0x1112, mask},
                 datagram);
    EXPECT_EQ(datagram, (Bytes{0x21, 1,  1,  2,  3,  4,  5,  6, 7, 8, 9, 10, 11,
                               12,   13, 14, 15, 16, 17, 18, 0, 4, 5, 0, 0,  0}));
    datagram.pop_back();
    EXPECT_FALSE(parse_packet(datagram));
}

}  // namespace
}  // namespace qv::engine::utp
