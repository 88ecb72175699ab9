// The far end of a connection in memory, which a test plays by hand under a TestRuntime.
#pragma once

#include <chrono>
#include <string>
#include <vector>

#include "engine/torrent/peer_connection/stream_connector.h"
#include "engine/torrent/wire/codec.h"
#include "engine/torrent/wire/read_buf.h"
#include "net/queue.h"
#include "net/runtime.h"
#include "tests/engine/torrent/memory_stream.h"

namespace qv::test {

inline const Endpoint peer_address{{10, 0, 0, 7}, 6881};
inline const Id160 our_id{{1}};
inline const Id160 their_id{{2}};

// Every dial succeeds, unless `refusal` is set, and hands its far end to the test.
class MemoryTransport final : public engine::UtpTransport {
public:
    net::Task<Result<std::shared_ptr<net::Stream>>> connect(Endpoint /*to*/) override {
        co_await net::sleep_for(delay);
        if (refusal) co_return fail(*refusal);
        auto ends = connected_streams();
        far_ends_.sender.push(std::move(ends.second));
        co_return std::move(ends.first);
    }
    net::Task<Result<Accepted>> accept() override { co_return fail("nobody dials"); }
    Endpoint local() const override { return {}; }

    std::shared_ptr<MemoryStream> next_far_end() {
        return net::block_on(far_ends_.receiver.receive()).value();
    }

    net::Clock::duration delay{};
    std::optional<Error> refusal;

private:
    net::Queue<std::shared_ptr<MemoryStream>> far_ends_;
};

inline std::shared_ptr<engine::StreamConnector> connector_over(std::shared_ptr<MemoryTransport> transport) {
    return std::make_shared<engine::StreamConnector>(
        engine::StreamConnector::Options{.utp = std::move(transport), .tcp_enabled = false});
}

class ScriptedPeer {
public:
    explicit ScriptedPeer(std::shared_ptr<MemoryStream> end) : stream(std::move(end)) {}

    void send(const engine::Message& message) const {
        Bytes bytes;
        engine::encode_message(message, engine::message::our_extension_ids, bytes).value();
        stream->send(bytes);
    }
    engine::Handshake read_handshake() {
        return net::block_on(buffer.read_handshake(*stream, timeout)).value();
    }
    engine::Message read() { return net::block_on(buffer.read_message(*stream, timeout)).value(); }

    // Describes the messages up to the end of the stream.
    std::vector<std::string> read_all() {
        std::vector<std::string> texts;
        while (const auto message = net::block_on(buffer.read_message(*stream, timeout))) {
            texts.push_back(engine::describe(*message));
        }
        return texts;
    }

    std::shared_ptr<MemoryStream> stream;
    engine::ReadBuf buffer;

private:
    static constexpr std::chrono::hours timeout{1};
};

template <class T>
T result_of(net::JoinHandle<T> task) {
    return net::block_on(task.result()).value();
}

}  // namespace qv::test
