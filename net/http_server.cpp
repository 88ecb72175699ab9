#include "net/http_server.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <utility>

#include "base/text.h"
#include "net/host_quota.h"
#include "net/http_head.h"
#include "net/race.h"
#include "net/runtime.h"
#include "net/sync.h"
#include "net/timer.h"

namespace qv::net {

namespace {

using namespace std::chrono_literals;

constexpr std::size_t head_limit = 417'792;
constexpr std::size_t body_limit = 1024 * 1024;
constexpr std::size_t piece_size = 64 * 1024;
constexpr std::size_t max_connections_per_host = 32;
constexpr auto request_timeout = 1min;  // from a request's first byte to its last

// RFC 9110, 6.4.1.
bool never_has_body(int status) { return status < 200 || status == 204 || status == 304; }

int refusal_status(const Error& head_error) {
    switch (head_error.kind()) {
        case ErrorKind::unsupported: return 505;
        case ErrorKind::too_large: return 431;
        default: return 400;
    }
}

// "Sun, 06 Nov 1994 08:49:37 GMT"
std::string http_date(std::chrono::system_clock::time_point time) {
    constexpr std::array days{"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
    constexpr std::array months{"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    const auto day = std::chrono::floor<std::chrono::days>(time);
    const std::chrono::year_month_day date(day);
    const std::chrono::hh_mm_ss clock(std::chrono::floor<std::chrono::seconds>(time - day));
    return fmt::format("{}, {:02} {} {} {:02}:{:02}:{:02} GMT", days[std::chrono::weekday(day).c_encoding()],
                       unsigned{date.day()}, months[unsigned{date.month()} - 1], int{date.year()},
                       clock.hours().count(), clock.minutes().count(), clock.seconds().count());
}

// A connection whose first bytes had already been read.
class ResumedStream final : public Stream {
public:
    ResumedStream(std::string early, TcpStream stream)
        : early_(std::move(early)), stream_(std::move(stream)) {}

    Task<Result<std::size_t>> read(std::span<std::uint8_t> first, std::span<std::uint8_t> second) override {
        if (early_.empty() || first.empty()) return stream_.read(first, second);
        const std::size_t count = std::min(early_.size(), first.size());
        std::copy_n(early_.begin(), count, first.begin());
        early_.erase(0, count);
        return at_once(count);
    }
    Task<Result<>> write(ByteView first, ByteView second) override { return stream_.write(first, second); }
    Task<Result<>> finish() override { return stream_.finish(); }
    Task<> hung_up() override { return stream_.hung_up(); }

private:
    static Task<Result<std::size_t>> at_once(std::size_t count) { co_return count; }

    std::string early_;
    TcpStream stream_;
};

// What the listener and the connections share. The last of them to end reports the server closed.
struct Service {
    Service(CancelToken closed, HttpServer::Handler answer)
        : on_end(std::move(closed)), handler(std::move(answer)) {}

    const CancelGuard on_end;
    const HttpServer::Handler handler;
};

class Connection {
public:
    Connection(std::shared_ptr<const Service> service, Semaphore::Permit slot,
               std::shared_ptr<HostQuota::Ticket> ticket, TcpStream stream)
        : service_(std::move(service)),
          slot_(std::move(slot)),
          ticket_(std::move(ticket)),
          stream_(std::move(stream)) {}

    Task<> serve();

private:
    // The status to refuse the request with, or 0 when the client has left.
    template <class T>
    using OrRefusal = std::expected<T, int>;

    Task<OrRefusal<IncomingRequest>> next_request();
    Task<OrRefusal<IncomingRequest>> read_request();
    Task<OrRefusal<std::string>> read_body(std::uint64_t length, bool chunked);
    Task<bool> receive();

    Task<Result<>> respond(IncomingRequest request);
    // Also settles whether the connection stays open.
    Result<std::string> head_of(const HttpAnswer& answer, bool head_only);
    Task<Result<>> send_stream(HttpStream body);
    Task<> close_gently();

    const std::shared_ptr<const Service> service_;  // first, so that it is released last
    const Semaphore::Permit slot_;
    const std::shared_ptr<HostQuota::Ticket> ticket_;
    TcpStream stream_;
    std::string received_;  // and not used yet
    bool http_1_0_ = false;
    bool keep_open_ = true;
    std::optional<HttpTunnel> tunnel_;
};

Task<> Connection::serve() {
    while (keep_open_) {
        auto request = co_await next_request();
        if (!request) {
            if (request.error() == 0) co_return;
            keep_open_ = false;
            const HttpAnswer refusal{.status = request.error()};
            const std::string head = head_of(refusal, false).value();
            if (!co_await stream_.write(head)) co_return;
            break;
        }
        auto ended = co_await race(respond(*std::move(request)), stream_.hung_up());
        if (ended.index() != 0 || !std::get<0>(ended)) co_return;
        if (tunnel_) {
            std::unique_ptr<Stream> client =
                std::make_unique<ResumedStream>(std::move(received_), std::move(stream_));
            co_await tunnel_->run(std::move(client));
            co_return;
        }
    }
    co_await close_gently();
}

// Closing with bytes left unread would tear the answer away from a client that is still sending.
Task<> Connection::close_gently() {
    if (!co_await stream_.finish()) co_return;
    const auto until = time_after(2s);
    while (now() < until) {
        received_.clear();
        auto more = co_await with_timeout(2s, receive());
        if (!more || !*more) co_return;
    }
}

// --- Requests -------------------------------------------------------------------------------------

Task<bool> Connection::receive() {
    const std::size_t before = received_.size();
    received_.resize(before + std::clamp(before, std::size_t{8 * 1024}, piece_size));
    const std::span space(reinterpret_cast<std::uint8_t*>(received_.data()) + before,
                          received_.size() - before);
    const auto count = co_await stream_.read(space);
    received_.resize(before + count.value_or(0));
    co_return count.value_or(0) > 0;
}

// A connection may be idle between requests for as long as it likes, but nobody can keep one busy by sending
// a request that never ends.
Task<Connection::OrRefusal<IncomingRequest>> Connection::next_request() {
    if (received_.empty()) {
        ticket_->idle = true;
        if (!co_await receive()) co_return std::unexpected(0);
        ticket_->idle = false;
    }
    auto request = co_await with_timeout(request_timeout, read_request());
    if (!request) co_return std::unexpected(408);
    if (received_.capacity() > piece_size) received_.shrink_to_fit();
    co_return *std::move(request);
}

Task<Connection::OrRefusal<IncomingRequest>> Connection::read_request() {
    HeadEndFinder finder;
    std::optional<std::size_t> end;
    while (!(end = finder.find(received_))) {
        if (received_.size() > head_limit) co_return std::unexpected(431);
        if (!co_await receive()) co_return std::unexpected(0);
    }
    if (*end > head_limit) co_return std::unexpected(431);
    auto head = parse_request_head(std::string_view(received_).substr(0, *end));
    if (!head) co_return std::unexpected(refusal_status(head.error()));
    received_.erase(0, *end);

    http_1_0_ = head->http_1_0;
    keep_open_ = http_1_0_ ? head->headers.lists("connection", "keep-alive")
                           : !head->headers.lists("connection", "close");

    if (head->headers.lists("expect", "100-continue") && !http_1_0_ && received_.empty() &&
        head->body_length <= body_limit) {
        if (!co_await stream_.write("HTTP/1.1 100 Continue\r\n\r\n")) co_return std::unexpected(0);
    }
    auto body = co_await read_body(head->body_length, head->chunked);
    if (!body) co_return std::unexpected(body.error());
    co_return IncomingRequest{.peer = stream_.peer(),
                              .method = std::move(head->method),
                              .target = std::move(head->target),
                              .headers = std::move(head->headers),
                              .body = *std::move(body)};
}

Task<Connection::OrRefusal<std::string>> Connection::read_body(std::uint64_t length, bool chunked) {
    std::string body;
    if (!chunked) {
        if (length > body_limit) co_return std::unexpected(413);
        while (received_.size() < length) {
            if (!co_await receive()) co_return std::unexpected(0);
        }
        body = received_.substr(0, length);
        received_.erase(0, length);
        co_return body;
    }
    ChunkedDecoder decoder;
    std::size_t used = 0;
    while (!decoder.done()) {
        auto step = decoder.next(std::string_view(received_).substr(used));
        if (!step) co_return std::unexpected(400);
        body += step->data;
        if (body.size() > body_limit) co_return std::unexpected(413);
        used += step->used;
        if (step->used > 0) continue;
        received_.erase(0, std::exchange(used, 0));
        if (!co_await receive()) co_return std::unexpected(0);
    }
    received_.erase(0, used);
    co_return body;
}

// --- Answers --------------------------------------------------------------------------------------

Task<Result<>> Connection::respond(IncomingRequest request) {
    const bool head_only = request.method == "HEAD";
    QV_CO_TRY(HttpAnswer answer, co_await service_->handler(std::move(request)));
    QV_CO_TRY(const std::string head, head_of(answer, head_only));

    if (auto* tunnel = std::get_if<HttpTunnel>(&answer.body)) {
        tunnel_ = std::move(*tunnel);
        co_return co_await stream_.write(head);
    }
    if (head_only || never_has_body(answer.status)) co_return co_await stream_.write(head);
    if (const auto* text = std::get_if<std::string>(&answer.body))
        co_return co_await stream_.write(head, *text);
    QV_CO_TRY(co_await stream_.write(head));
    if (const auto* file = std::get_if<HttpFile>(&answer.body))
        co_return co_await stream_.send_file(file->file, file->offset, file->length);
    co_return co_await send_stream(std::get<HttpStream>(std::move(answer.body)));
}

Result<std::string> Connection::head_of(const HttpAnswer& answer, bool head_only) {
    std::string head = fmt::format("HTTP/1.1 {} {}\r\n", answer.status, http_reason(answer.status));
    auto add = [&](std::string_view name, std::string_view value) {
        fmt::format_to(std::back_inserter(head), "{}: {}\r\n", name, value);
    };

    std::optional<std::uint64_t> length;
    const auto* text = std::get_if<std::string>(&answer.body);
    const auto* file = std::get_if<HttpFile>(&answer.body);
    const auto* stream = std::get_if<HttpStream>(&answer.body);
    if (text) length = text->size();
    if (file) length = file->length;
    if (stream) length = stream->length;
    const bool has_body = !never_has_body(answer.status);
    const bool length_given = head_only && text && text->empty() && answer.headers.find("content-length");

    for (const auto& [name, value] : answer.headers) {
        // Line breaks from outside must not become headers of their own.
        if (!is_http_token(name) || !is_http_field_value(value))
            return fail("malformed header in an answer", ErrorKind::invalid_input);
        const std::string lower = ascii_lower(name);
        const bool ours = lower == "date" || lower == "transfer-encoding" || lower == "content-length";
        if (!ours || (length_given && lower == "content-length")) add(lower, value);
    }
    add("date", http_date(std::chrono::system_clock::now()));
    if (has_body && length && !length_given) add("content-length", std::to_string(*length));
    if (has_body && stream && !length) {
        if (http_1_0_) {
            keep_open_ = false;  // only the end of the connection can mark the end of the body
        } else {
            add("transfer-encoding", "chunked");
        }
    }
    if (answer.headers.lists("connection", "close")) keep_open_ = false;
    if (!answer.headers.find("connection") && !std::holds_alternative<HttpTunnel>(answer.body)) {
        if (!keep_open_) add("connection", "close");
        if (keep_open_ && http_1_0_) add("connection", "keep-alive");
    }
    return head + "\r\n";
}

Task<Result<>> Connection::send_stream(HttpStream body) {
    const bool chunked = !body.length && !http_1_0_;
    const auto buffer = std::make_unique_for_overwrite<std::uint8_t[]>(piece_size);
    std::string frame;  // ends the chunk before and begins the next
    std::uint64_t left = body.length.value_or(std::numeric_limits<std::uint64_t>::max());
    while (left > 0) {
        const std::span space(buffer.get(),
                              static_cast<std::size_t>(std::min<std::uint64_t>(left, piece_size)));
        QV_CO_TRY(const std::size_t count, co_await body.read(space));
        if (count == 0) break;
        left -= count;
        if (chunked) frame = fmt::format("{}{:x}\r\n", frame.empty() ? "" : "\r\n", count);
        QV_CO_TRY(co_await stream_.write(frame, space.first(count)));
    }
    if (body.length && left > 0) co_return fail("the body ended too early", ErrorKind::unexpected_end);
    if (!chunked) co_return Result<>();
    frame = frame.empty() ? "0\r\n\r\n" : "\r\n0\r\n\r\n";
    co_return co_await stream_.write(frame);
}

// --- The server -----------------------------------------------------------------------------------

Task<> serve(std::unique_ptr<Connection> connection) { co_await connection->serve(); }

// Compilers end a coroutine's parameters in either order, members always in reverse: the listener is closed
// before the service reports that, also when serving never began.
struct Listening {
    std::shared_ptr<const Service> service;
    TcpListener listener;
};

Task<> accept_all(Listening listening, CancelToken connections, std::size_t max_connections) {
    Semaphore slots(max_connections);
    HostQuota quota(max_connections_per_host);
    for (;;) {
        auto slot = co_await slots.acquire();
        auto stream = co_await listening.listener.accept();
        if (!stream) {
            co_await sleep_for(50ms);
            continue;
        }
        const auto ticket = quota.admit(stream->peer().address, connections.child());
        spawn(run_under(ticket->token, serve(std::make_unique<Connection>(listening.service, std::move(slot),
                                                                          ticket, *std::move(stream)))));
    }
}

}  // namespace

HttpServer::HttpServer(TcpListener listener, Handler handler, std::size_t max_connections)
    : local_(listener.local()) {
    Listening listening{std::make_shared<const Service>(closed_, std::move(handler)), std::move(listener)};
    spawn(run_under(listening_, accept_all(std::move(listening), connections_, max_connections)));
}

}  // namespace qv::net
