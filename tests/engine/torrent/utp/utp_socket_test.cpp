#include "engine/torrent/utp/utp_socket.h"

#include <gtest/gtest.h>

#include "engine/torrent/utp/multiplexer.h"
#include "net/runtime.h"
#include "net/test_runtime.h"
#include "platform/random.h"
#include "tests/support/network_namespace.h"
#include "tests/support/results.h"

namespace qv::engine {
namespace {

using namespace std::chrono_literals;
using net::block_on;
using StreamPointer = std::shared_ptr<net::Stream>;

std::shared_ptr<UtpTransport> open_socket(const net::CancelToken& cancel, std::uint16_t port = 0) {
    return make_utp_socket(net::UdpSocket::bind({IpAddress::loopback_v4(), port}).value(), cancel);
}

std::pair<StreamPointer, StreamPointer> connect(UtpTransport& from, UtpTransport& to) {
    auto [dialled, accepted] = block_on(net::join(from.connect(to.local()), to.accept()));
    EXPECT_EQ(accepted.value().peer, from.local());
    return {dialled.value(), accepted->stream};
}

net::Task<Result<Bytes>> read_to_end(StreamPointer stream) {
    Bytes all;
    for (Bytes buffer(50'000);;) {
        QV_CO_TRY(const std::size_t count,
                  co_await stream->read(std::span(buffer).first(7), std::span(buffer).subspan(7)));
        if (count == 0) co_return all;
        all.insert(all.end(), buffer.data(), buffer.data() + count);
    }
}

// Drops the stream while most of the last bytes are still in its buffer.
net::Task<Result<>> write_and_drop(StreamPointer stream, ByteView bytes) {
    co_return co_await stream->write(bytes.first(5), bytes.subspan(5));
}

TEST(UtpSocket, CarriesSeveralStreamsAtOnceToTheirLastByte) {
    const net::CancelToken cancel;
    const net::CancelGuard stop(cancel);
    const auto one = open_socket(cancel);
    const auto other = open_socket(cancel);
    std::array<Bytes, 4> contents;
    std::vector<net::JoinHandle<Result<>>> writers;
    std::vector<net::JoinHandle<Result<Bytes>>> readers;
    for (Bytes& content : contents) {
        content.resize(3'000'000);
        platform::fill_random(content);
        auto [writing, reading] = connect(*one, *other);
        if (writers.size() % 2 == 1) std::swap(writing, reading);
        writers.push_back(net::spawn(write_and_drop(std::move(writing), content)));
        readers.push_back(net::spawn(read_to_end(std::move(reading))));
    }
    for (std::size_t i = 0; i < contents.size(); ++i) {
        EXPECT_OK(block_on(writers[i].result()).value());
        EXPECT_TRUE(block_on(readers[i].result()).value() == contents[i]);
    }
}

TEST(UtpSocket, ReportsAPeerThatIsGoneAndItsOwnEnd) {
    RUN_IN_OWN_NETWORK();
    const net::TestRuntime runtime;
    const net::CancelToken ours;
    const net::CancelToken theirs;
    const auto socket = open_socket(ours);
    EXPECT_EQ(block_on(socket->connect({{192, 0, 2, 1}, 1})).error().system_code(), ENETUNREACH);
    EXPECT_EQ(block_on(socket->connect({IpAddress::loopback_v4(), 9})).error().kind(), ErrorKind::timed_out);

    const auto peer = open_socket(theirs, 7000);
    const auto [near, far] = connect(*socket, *peer);
    theirs.cancel();
    EXPECT_EQ(block_on(read_to_end(far)).error().kind(), ErrorKind::closed);
    EXPECT_EQ(block_on(peer->accept()).error().kind(), ErrorKind::closed);
    EXPECT_EQ(block_on(peer->connect(socket->local())).error().kind(), ErrorKind::closed);

    const auto restarted = open_socket(ours, 7000);
    EXPECT_OK(block_on(near->write("still there?")));
    block_on(near->hung_up());
    EXPECT_EQ(block_on(read_to_end(near)).error().system_code(), ECONNRESET);
}

TEST(UtpMultiplexer, AFloodOfSynsIsBoundedNeverAcceptedAndForgotten) {
    utp::Multiplexer multiplexer;
    Bytes datagram;
    const auto answers_to_flood = [&](utp::TimePoint now) {
        while (multiplexer.poll(now, datagram)) ADD_FAILURE() << "a stranger is answered once only";
        for (std::uint16_t id = 0; id < 1000; ++id) {
            utp::write_packet({.type = utp::PacketType::syn, .connection_id = id}, datagram);
            multiplexer.receive(
                datagram, {{10, 0, 0, 1}, static_cast<std::uint16_t>(now.time_since_epoch() / 1s)}, now);
        }
        std::size_t answers = 0;
        while (multiplexer.poll(now, datagram)) ++answers;
        return answers;
    };
    EXPECT_EQ(answers_to_flood(utp::TimePoint(0s)), utp::Multiplexer::max_backlog);
    EXPECT_EQ(answers_to_flood(utp::TimePoint(5s)), 0U);
    EXPECT_EQ(answers_to_flood(utp::TimePoint(11s)), utp::Multiplexer::max_backlog);
    EXPECT_FALSE(multiplexer.can_accept());
}

}  // namespace
}  // namespace qv::engine
