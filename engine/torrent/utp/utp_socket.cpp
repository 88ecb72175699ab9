#include "engine/torrent/utp/utp_socket.h"

#include "engine/torrent/utp/multiplexer.h"
#include "net/named_task.h"
#include "platform/locked.h"
#include "platform/log.h"

namespace qv::engine {

namespace {

using utp::Connection;
using utp::Multiplexer;
using Channel = Multiplexer::Channel;

constexpr const char* log_target = "tavex::utp";
constexpr std::size_t max_datagram_size = 65536;

// All peers share the socket, and what arrives while its task is not running must wait in there.
constexpr int socket_buffer_size = 4 << 20;

Error socket_closed() { return Error("uTP socket is closed", ErrorKind::closed); }

// What the socket's task shares with the streams. The one lock also guards every channel.
struct Shared {
    struct State {
        Multiplexer multiplexer;
        bool closed = false;
    };
    platform::Locked<State> state;
    net::Notify may_send;
    net::Notify may_accept;
};

// The one owner of a channel: closes it when it goes.
class UtpStream final : public net::Stream {
public:
    UtpStream(std::shared_ptr<Shared> shared, std::shared_ptr<Channel> channel)
        : shared_(std::move(shared)), channel_(std::move(channel)) {}
    ~UtpStream() override {
        change([](Connection& connection) {
            connection.close(net::now());
            return true;
        });
    }

    net::Task<Result<>> established() {
        return until([](Connection& connection) -> std::optional<Result<>> {
            if (connection.is_established()) return Result<>();
            if (connection.failure()) return fail(*connection.failure());
            return std::nullopt;
        });
    }

    net::Task<Result<std::size_t>> read(std::span<std::uint8_t> first,
                                        std::span<std::uint8_t> second) override {
        return until([first, second](Connection& connection) -> std::optional<Result<std::size_t>> {
            std::size_t count = connection.read(first);
            count += connection.read(second);
            if (count > 0 || connection.peer_finished() || (first.empty() && second.empty())) return count;
            if (connection.failure()) return fail(*connection.failure());
            return std::nullopt;
        });
    }

    net::Task<Result<>> write(ByteView first, ByteView second) override {
        for (std::array parts{first, second}; !parts[0].empty() || !parts[1].empty();) {
            QV_CO_TRY(co_await write_some(parts));
        }
        co_return Result<>();
    }

    net::Task<Result<>> finish() override {
        return until([](Connection& connection) -> std::optional<Result<>> {
            if (connection.failure()) return fail(*connection.failure());
            connection.finish();
            return Result<>();
        });
    }

    net::Task<> hung_up() override {
        auto hanging_up = until([](Connection& connection) {
            return connection.peer_hung_up() ? std::optional(true) : std::nullopt;
        });
        co_await std::move(hanging_up);
    }

private:
    // Waits until some of the bytes have found space, and takes those off the parts.
    net::Task<Result<>> write_some(std::array<ByteView, 2>& parts) {
        return until([&parts](Connection& connection) -> std::optional<Result<>> {
            std::size_t total = 0;
            for (ByteView& part : parts) {
                QV_TRY(const std::size_t count, connection.write(part));
                part = part.subspan(count);
                total += count;
            }
            return total > 0 ? std::optional(Result<>()) : std::nullopt;
        });
    }

    // Runs `attempt` under the lock. When it returns something true, the connection may have something to
    // send.
    template <class Attempt>
    std::invoke_result_t<Attempt, Connection&> change(const Attempt& attempt) {
        auto outcome = shared_->state.with([&](Shared::State& state) {
            auto result = attempt(channel_->connection);
            if (result) state.multiplexer.touch(*channel_, net::now());
            return result;
        });
        if (outcome) shared_->may_send.notify_one();
        return outcome;
    }

    // Repeats the attempt after each change of the connection, until it returns a value.
    template <class Attempt, class Value = typename std::invoke_result_t<Attempt, Connection&>::value_type>
    net::Task<Value> until(Attempt attempt) {
        if (!net::detail::spend_budget()) co_await net::yield_now();
        for (;;) {
            auto changed = channel_->changed.wait();
            auto outcome = change(attempt);
            if (outcome) co_return *std::move(outcome);
            co_await changed;
        }
    }

    std::shared_ptr<Shared> shared_;
    std::shared_ptr<Channel> channel_;
};

net::Task<> receive_datagrams(Shared& shared, net::UdpSocket& socket) {
    Bytes buffer(max_datagram_size);
    for (;;) {
        const auto received = co_await socket.receive(buffer);
        if (!received) {
            platform::log_debug(log_target, "error receiving: {}", received.error().message());
            continue;
        }
        const bool can_accept = shared.state.with([&](Shared::State& state) {
            state.multiplexer.receive(std::span(buffer).first(received->size), received->from, net::now());
            return state.multiplexer.can_accept();
        });
        if (can_accept) shared.may_accept.notify_all();
        // The sender is part of this task and runs once the socket is empty, so one ack covers a whole burst.
        shared.may_send.notify_one();
    }
}

// A dial that cannot even leave, as without a route, fails at once. Later it is one more lost packet.
void report_send_failure(Shared& shared, const Multiplexer::Destination& destination, const Error& error) {
    platform::log_trace(log_target, "error sending to {}: {}", destination.peer.text(), error.message());
    shared.state.with([&](Shared::State& /*state*/) {
        if (destination.channel && !destination.channel->connection.is_established())
            destination.channel->connection.abort(error);
    });
}

net::Task<> send_datagrams(Shared& shared, net::UdpSocket& socket) {
    Bytes datagram;
    for (;;) {
        const auto destination = shared.state.with(
            [&](Shared::State& state) { return state.multiplexer.poll(net::now(), datagram); });
        if (destination) {
            const auto sent = co_await socket.send(datagram, destination->peer);
            if (!sent) report_send_failure(shared, *destination, sent.error());
        } else {
            const auto deadline =
                shared.state.with([](Shared::State& state) { return state.multiplexer.deadline(); });
            co_await net::race(shared.may_send.wait(), net::sleep_until(deadline));
        }
    }
}

// Held by the socket's task: fails everything on the socket when that ends, also if it never started.
class Serving {
public:
    explicit Serving(std::shared_ptr<Shared> shared) : shared_(std::move(shared)) {}
    Serving(Serving&&) = default;
    ~Serving() {
        if (!shared_) return;
        shared_->state.with([](Shared::State& state) {
            state.closed = true;
            state.multiplexer.abort_all(socket_closed());
        });
        shared_->may_accept.notify_all();
    }

    Shared& shared() const { return *shared_; }

private:
    std::shared_ptr<Shared> shared_;
};

net::Task<> serve(Serving serving, net::UdpSocket socket) {
    co_await net::join(receive_datagrams(serving.shared(), socket), send_datagrams(serving.shared(), socket));
}

class UtpSocket final : public UtpTransport {
public:
    UtpSocket(std::shared_ptr<Shared> shared, const Endpoint& local)
        : shared_(std::move(shared)), local_(local) {}

    net::Task<Result<std::shared_ptr<net::Stream>>> connect(Endpoint to) override {
        return dial(shared_, to);
    }
    net::Task<Result<Accepted>> accept() override { return next_incoming(shared_); }
    Endpoint local() const override { return local_; }

private:
    static net::Task<Result<std::shared_ptr<net::Stream>>> dial(std::shared_ptr<Shared> shared, Endpoint to) {
        const auto channel = shared->state.with([&](Shared::State& state) {
            return state.closed ? nullptr : state.multiplexer.dial(to, net::now());
        });
        if (!channel) co_return fail(socket_closed());
        shared->may_send.notify_one();
        const auto stream = std::make_shared<UtpStream>(shared, channel);
        QV_CO_TRY(co_await stream->established());
        co_return stream;
    }

    static Result<std::shared_ptr<Channel>> try_accept(Shared::State& state) {
        if (state.closed) return fail(socket_closed());
        return state.multiplexer.accept();
    }

    static net::Task<Result<Accepted>> next_incoming(std::shared_ptr<Shared> shared) {
        for (;;) {
            auto changed = shared->may_accept.wait();
            QV_CO_TRY(const auto channel, shared->state.with(try_accept));
            if (channel) co_return Accepted{std::make_shared<UtpStream>(shared, channel), channel->peer};
            co_await changed;
        }
    }

    std::shared_ptr<Shared> shared_;
    Endpoint local_;
};

}  // namespace

std::shared_ptr<UtpTransport> make_utp_socket(net::UdpSocket socket, const net::CancelToken& cancel) {
    if (const auto sized = socket.set_receive_buffer_size(socket_buffer_size); !sized)
        platform::log_debug(log_target, "error sizing the receive buffer: {}", sized.error().message());
    const auto shared = std::make_shared<Shared>();
    auto transport = std::make_shared<UtpSocket>(shared, socket.local());
    net::spawn_named(log_target, "utp_socket", cancel, serve(Serving(shared), std::move(socket)));
    return transport;
}

}  // namespace qv::engine
