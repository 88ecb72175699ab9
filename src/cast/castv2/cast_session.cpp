#include "src/cast/castv2/cast_session.h"

#include "net/race.h"
#include "net/runtime.h"
#include "platform/log.h"
#include "src/cast/castv2/channel.h"

namespace qv::cast {

using net::Task;

namespace {

constexpr std::size_t max_queued_frames = 16;
constexpr std::chrono::milliseconds close_grace{400};

Task<Result<>> send_outgoing(net::Stream& stream, SenderProtocol& protocol) {
    auto messages = protocol.take_outgoing();
    for (auto& message : messages) {
        QV_CO_TRY(co_await write_cast_message(stream, message.name_space, message.destination,
                                              std::move(message.payload)));
    }
    co_return Result<>();
}

// Fails when a write fails before the session has ended.
Task<Result<>> run_until_end(net::Stream& stream, SenderProtocol& protocol,
                             net::Receiver<CastCommand> commands, net::Receiver<CastMessage>& frames) {
    net::Interval ticks(SenderProtocol::tick_period);
    for (;;) {
        const auto event = co_await net::race(commands.receive(), frames.receive(), ticks.tick());
        if (const auto* command = std::get_if<0>(&event)) {
            if (!*command) co_return Result<>();
            protocol.on_command(**command, net::now());
        } else if (const auto* frame = std::get_if<1>(&event); frame && *frame) {
            protocol.on_message(**frame, net::now());
        } else if (frame) {
            protocol.on_channel_end();
        } else {
            protocol.on_tick(net::now());
        }
        if (protocol.has_ended()) co_return Result<>();
        QV_CO_TRY(co_await send_outgoing(stream, protocol));
    }
}

// Reads on to the end: closing a socket with unread data resets it, and the last messages could be lost.
Task<Result<>> close_gracefully(net::Stream& stream, SenderProtocol& protocol,
                                net::Receiver<CastMessage>& frames) {
    QV_CO_TRY(co_await send_outgoing(stream, protocol));
    QV_CO_TRY(co_await stream.finish());
    for (bool open = true; open;) open = (co_await frames.receive()).has_value();
    co_return Result<>();
}

}  // namespace

Task<> run_cast_session(std::string ip, std::uint16_t port, SharedStatus status,
                        net::Receiver<CastCommand> commands) {
    const auto set_error = [&](std::string_view code) {
        // Refused from now on: a load that came after the error would stay "loading" for ever.
        static_cast<void>(net::Receiver<CastCommand>(std::move(commands)));
        status->with([&](CastStatus& now) {
            if (now.state != "stopped") now.set_error(code);
        });
    };
    const auto address = IpAddress::parse(ip);
    if (!address) co_return set_error("unreachable");
    const Endpoint receiver{*address, port};
    const auto stream = co_await open_cast_tls(receiver);
    if (!stream) {
        platform::log_line("[cast] connect to {}:{} failed: {}", ip, port, stream.error().message());
        co_return set_error("unreachable");
    }

    net::Queue<CastMessage> frames(max_queued_frames);
    const net::AbortOnDrop reader(net::spawn(read_cast_frames(*stream, std::move(frames.sender))));
    SenderProtocol protocol(status, net::now());
    const auto launched = co_await send_outgoing(**stream, protocol);
    if (!launched) {
        platform::log_line("[cast] handshake failed: {}", launched.error().message());
        co_return set_error("unreachable");
    }
    const auto ended = co_await run_until_end(**stream, protocol, std::move(commands), frames.receiver);
    // A load that came at the very end is never answered.
    if (status->get().state == "loading") set_error("closed");
    if (!ended) {
        platform::log_line("[cast] session error: {}", ended.error().message());
        co_return set_error("closed");
    }
    // The session is over whether or not the receiver hears of it.
    static_cast<void>(
        co_await net::with_timeout(close_grace, close_gracefully(**stream, protocol, frames.receiver)));
}

}  // namespace qv::cast
