#include "engine/dht/worker.h"

#include "engine/dht/bootstrap.h"
#include "engine/dht/dht_error.h"
#include "engine/dht/dht_log.h"
#include "engine/dht/maintenance.h"
#include "net/runtime.h"

namespace qv::dht {

namespace {

constexpr std::size_t receive_buffer_size = 16384;
constexpr int max_receive_failures_in_a_row = 100;

net::Task<Error> send_datagrams(DhtNode& node, net::UdpSocket& socket, net::Receiver<Outgoing>& outgoing) {
    for (;;) {
        const auto next = co_await outgoing.receive();
        if (!next) co_return errors::dht_dead();
        const Bytes datagram = encode_message(next->message);
        const auto sent = co_await socket.send(datagram, next->to);
        if (sent) continue;
        platform::log_debug(log_target, "error sending to {}: {}", next->to.text(), sent.error().message());
        node.report_send_failure(*next, sent.error());
    }
}

void handle_datagram(DhtNode& node, ByteView datagram, const Endpoint& from) {
    auto message = decode_message(datagram);
    if (!message) {
        platform::log_debug(log_target, "{}: error deserializing incoming message: {}", from.text(),
                            message.error().message());
    } else if (const auto handled = node.handle_incoming_message(*std::move(message), from); !handled) {
        platform::log_debug(log_target, "error in on_response, addr={}: {}", from.text(),
                            handled.error().message());
    }
}

// Each datagram is handled before the next is read, so a flood waits in the system's buffer, not in ours.
net::Task<Error> receive_datagrams(DhtNode& node, net::UdpSocket& socket) {
    Bytes buffer(receive_buffer_size);
    for (int failures = 0;;) {
        const auto received = co_await socket.receive(buffer);
        if (received) {
            failures = 0;
            handle_datagram(node, std::span(buffer).first(received->size), received->from);
        } else if (++failures <= max_receive_failures_in_a_row) {
            platform::log_debug(log_target, "error reading from UDP socket (ignored): {}",
                                received.error().message());
        } else {
            co_return errors::framer_failed(received.error());
        }
    }
}

// Waits for ever when the bootstrap succeeds.
net::Task<Error> bootstrap_failure(std::shared_ptr<DhtNode> node, std::vector<std::string> hosts) {
    const auto bootstrapped = co_await run_bootstrap(std::move(node), std::move(hosts));
    if (bootstrapped) co_await std::suspend_always();
    co_return bootstrapped.error();
}

}  // namespace

net::Task<Result<>> run_dht_worker(std::shared_ptr<DhtNode> node, net::UdpSocket socket,
                                   net::Receiver<Outgoing> outgoing,
                                   std::vector<std::string> bootstrap_hosts) {
    const net::AbortOnDrop v4(net::spawn(maintain_table(node, Family::v4)));
    const net::AbortOnDrop v6(net::spawn(maintain_table(node, Family::v6)));
    const auto ended =
        co_await net::race(send_datagrams(*node, socket, outgoing), receive_datagrams(*node, socket),
                           bootstrap_failure(node, std::move(bootstrap_hosts)));
    co_return std::visit([](const Error& error) { return fail(error); }, ended);
}

}  // namespace qv::dht
