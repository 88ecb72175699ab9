// The HTTP/1.1 server (RFC 9112): the player's own addresses for its media player, receivers and plugins.
//
//     QV_TRY(auto listener, TcpListener::bind(Endpoint{IpAddress::loopback_v4()}));
//     HttpServer server(std::move(listener), [films](IncomingRequest request) -> Task<Result<HttpAnswer>> {
//         if (request.method != "GET") co_return HttpAnswer{.status = 405};
//         QV_CO_TRY(auto film, co_await films->open(request.target));
//         …
//     });
//     log_info("net", "listening on {}", server.local().text());
//
// The server speaks HTTP; what a path means is the handler's business. Connections stay open for further
// requests for as long as the client likes, and each has a task of its own that answers its requests in
// order. A request must be complete a minute after its first byte, and has at most 100 headers.
//
// A client that leaves takes everything with it: the handler, or the body, that is at work for it is dropped
// where it waits. One that stops sending counts as gone, too.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <variant>

#include "base/address.h"
#include "base/result.h"
#include "net/cancel.h"
#include "net/http.h"
#include "net/runtime.h"
#include "net/stream.h"
#include "net/task.h"
#include "net/tcp.h"
#include "platform/open_file.h"

namespace qv::net {

struct IncomingRequest {
    Endpoint peer;
    std::string method;
    std::string target;  // as sent: "/path?query"; to a proxy also "http://host/path" and "host:443"
    HttpHeaders headers;
    std::string body;  // whole; a client that sends more than 1 MiB is refused
};

// A body that is made while it is sent. `read` puts at least one byte into the buffer, which holds 64 KiB at
// most, and returns how many; 0 is the end. Each piece goes out at once. When `read` fails, or ends before
// `length`, the connection is dropped, so that nobody takes the body for complete.
struct HttpStream {
    std::move_only_function<Task<Result<std::size_t>>(std::span<std::uint8_t> buffer)> read;
    std::optional<std::uint64_t> length;
};

// A part of a file. Its bytes go from the disk to the network without passing through the program.
struct HttpFile {
    std::shared_ptr<const platform::File> file;
    std::uint64_t offset = 0;
    std::uint64_t length = 0;
};

// Takes the connection over once the head has gone out, for CONNECT (status 200) and upgrades (status 101).
struct HttpTunnel {
    std::move_only_function<Task<>(std::unique_ptr<Stream> client)> run;
};

struct HttpAnswer {
    int status = 200;
    // Sent in this order, their names in lower case. The server adds the date and the body's length, and
    // closes the connection after "connection: close".
    HttpHeaders headers;
    // With the statuses 1xx, 204 and 304 no body is sent, whatever stands here; a tunnel still runs.
    // A HEAD request gets the same head as a GET, and the body is never read. So that its handler need not
    // make one, a "content-length" among the headers stands when this body is empty.
    std::variant<std::string, HttpStream, HttpFile, HttpTunnel> body;
};

class HttpServer {
public:
    // Answers one request; a failure closes the connection without an answer. Connections call it side by
    // side, and the last call may end a moment after the server has gone, so it owns or shares what it uses.
    // The function object outlives all its coroutines: a lambda may use its captures throughout.
    using Handler = std::function<Task<Result<HttpAnswer>>(IncomingRequest request)>;

    // Serves from now on. Any thread may make, use and destroy a server. Connections beyond the bound, idle
    // ones counted, wait in the listen backlog until another ends. Another machine gets 32 at most: a
    // further one replaces its oldest idle one, or else its oldest.
    HttpServer(TcpListener listener, Handler handler, std::size_t max_connections = 512);

    // Ends the listener and all connections, whatever they are doing, a moment later.
    ~HttpServer() { connections_.cancel(); }
    HttpServer(const HttpServer&) = delete;
    HttpServer& operator=(const HttpServer&) = delete;

    // Takes no new connections from now on; those that are open go on.
    void stop_listening() const { listening_.cancel(); }

    // Waits until the listener is closed, so that its port can be bound again, and all connections and the
    // handler are gone too. It stops nothing, and may be kept and awaited after the server:
    //     auto closed = server->closed();
    //     server.reset();
    //     co_await closed;
    CancelToken::Cancelled closed() const { return closed_.cancelled(); }

    const Endpoint& local() const { return local_; }

private:
    Endpoint local_;
    CancelToken connections_;
    CancelToken listening_ = connections_.child();
    CancelToken closed_;
};

}  // namespace qv::net
