// TCP connections and listeners.
//
//     QV_CO_TRY(auto stream, co_await with_timeout(6s, TcpStream::connect(endpoint)));
//
//     QV_CO_TRY(auto listener, TcpListener::bind(Endpoint{IpAddress::loopback_v4()}));    // any free port
//     for (;;) {
//         auto client = co_await listener.accept();
//         …
//     }
//
// An answer that is not sent in one piece leaves in pieces: Nagle's algorithm is off.
#pragma once

#include <string>

#include "base/address.h"
#include "net/socket.h"
#include "net/stream.h"
#include "platform/descriptor.h"
#include "platform/open_file.h"

namespace qv::net {

class TcpStream final : public Stream {
public:
    // `device` ("eth0") keeps the connection to one network interface.
    static Task<Result<TcpStream>> connect(Endpoint to, std::string device = std::string());

    Task<Result<std::size_t>> read(std::span<std::uint8_t> first,
                                   std::span<std::uint8_t> second = std::span<std::uint8_t>()) override;
    Task<Result<>> write(ByteView first, ByteView second = ByteView()) override;
    Task<Result<>> finish() override;
    Task<> hung_up() override;

    // Sends a part of a file without copying it through the program (sendfile). A file that turns out to be
    // shorter fails with ErrorKind::unexpected_end.
    Task<Result<>> send_file(std::shared_ptr<const platform::File> file, std::uint64_t offset,
                             std::uint64_t length);

    // Lets reads fail 50 s after the peer was last heard if its system does not answer any more, as after a
    // change of network. A peer that is merely silent keeps its connection.
    void detect_loss();

    const Endpoint& peer() const { return peer_; }

private:
    friend class TcpListener;
    TcpStream(platform::Descriptor socket, Endpoint peer);

    platform::Descriptor socket_;
    Endpoint peer_;
};

class TcpListener {
public:
    // Port 0 lets the system choose one: local() reports which.
    static Result<TcpListener> bind(Endpoint at, const BindOptions& options = {});

    // The port is free again at once.
    ~TcpListener();
    TcpListener(TcpListener&&) = default;
    TcpListener& operator=(TcpListener&&) = default;

    // The next connection. Connections that break before they are accepted are passed over. A failure, such
    // as too many open files, leaves the listener usable; wait a little before the next try.
    Task<Result<TcpStream>> accept();

    const Endpoint& local() const { return local_; }

private:
    TcpListener(platform::Descriptor socket, Endpoint local) : socket_(std::move(socket)), local_(local) {}

    platform::Descriptor socket_;
    Endpoint local_;
};

}  // namespace qv::net
