// The input is a conversation with one connection: steps of a byte that chooses what the user does and how
// much time passes, a byte of length, and a datagram. The connection stays within its buffers, sends only
// what reads back, and never asks to be polled in the past.
#include "engine/torrent/utp/connection.h"
#include "fuzz/fuzz_target.h"

namespace qv::fuzz {

namespace {

using namespace engine::utp;

void act(Connection& connection, std::uint8_t action, TimePoint now) {
    static Bytes buffer(5000);
    if ((action & 1) != 0) static_cast<void>(connection.write(buffer));  // it may have failed by now
    if ((action & 2) != 0) QV_ASSERT(connection.read(buffer) <= buffer.size());
    if (action == 4) connection.finish();
    if (action == 8) connection.close(now);
}

void drain(Connection& connection, TimePoint now) {
    Bytes again;
    for (Bytes datagram; connection.poll(now, datagram);) {
        QV_ASSERT(datagram.size() <= header_size + max_payload_size);
        write_packet(parse_packet(datagram).value(), again);
        QV_ASSERT(again == datagram);
    }
    QV_ASSERT(connection.has_ended() || connection.deadline() > now);
}

}  // namespace

void run(std::string_view input) {
    TimePoint now;
    Connection connection = input.size() % 2 == 0 ? Connection::dial(0, 0)
                                                  : Connection::answer({.type = PacketType::syn}, 1, now);
    for (ByteView rest = input; rest.size() >= 2;) {
        drain(connection, now);
        now += std::chrono::milliseconds((1 << (rest[0] >> 4)) - 1);
        act(connection, rest[0] & 0x0f, now);
        const ByteView datagram = rest.subspan(2, std::min<std::size_t>(rest[1], rest.size() - 2));
        if (const auto packet = parse_packet(datagram)) connection.receive(*packet, now);
        rest = rest.subspan(2 + datagram.size());
    }
}

}  // namespace qv::fuzz
