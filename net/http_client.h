// The HTTP client: requests to http and https addresses, sent from tasks.
//
//     QV_TRY(auto client, HttpClient::create({.user_agent = "Quorvane", .total_timeout = 15s}));
//     …
//     HttpRequest request(url);
//     request.body_limit = 1 << 20;
//     QV_CO_TRY(auto response, co_await client.send(std::move(request)));
//     if (response.status != 200) co_return fail(fmt::format("http_{}", response.status));
//     QV_CO_TRY(auto bytes, co_await response.body.read_all());
//
// A request lasts as long as somebody wants it: drop the task that sends it, or the response, and the
// request ends and its connection closes.
//
// Apart from Host and "Accept: */*", nothing is sent that was not asked for: no Accept-Encoding (so lengths
// and digests are those of the file), no Referer, no cookies.
#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/address.h"
#include "base/bytes.h"
#include "base/result.h"
#include "base/url.h"
#include "net/http.h"
#include "net/task.h"

namespace qv::net {

class CurlPool;
class CurlTransfer;

// Why a request came to nothing. text() is one of four short sentences made to be shown: "error sending
// request", "error following redirect", "request or response body error" and, for callers that cannot
// make sense of a body, http_undecodable. message() adds the cause. Neither ever holds the address, which
// may carry a key.
//
// Kinds worth testing: timed_out; too_large (the body is over its limit); access_denied (allow_address
// refused every address of the host).
struct HttpError : Error {
    HttpError(Error error, bool was_connected) : Error(std::move(error)), connected(was_connected) {}

    // False: no connection was made (name, address, TLS or their time-out), so the server has seen nothing
    // of the request. True: it was sent, or some of it, and may have done its work.
    bool connected;
};

// An HttpResult turns into a Result by itself, in QV_CO_TRY too.
template <class T>
using HttpResult = std::expected<T, HttpError>;

inline constexpr std::string_view http_undecodable = "error decoding response body";

enum class RedirectStep {
    follow,
    stop,    // the redirect itself becomes the response
    refuse,  // the request fails with "error following redirect"
};

// What all requests of a client have in common. The defaults follow ten redirects, wait for ever and go
// straight to the server.
struct HttpClientSettings {
    std::string user_agent;  // "" sends none

    // Each is without limit unless set. The first spans name look-up, connecting and TLS; the second is the
    // longest wait for the next byte in either direction, not counting time in which the caller left
    // received bytes unread; the last spans everything, redirects and body included.
    std::optional<std::chrono::milliseconds> connect_timeout;
    std::optional<std::chrono::milliseconds> idle_timeout;
    std::optional<std::chrono::milliseconds> total_timeout;

    // 0 hands every redirect to the caller as a response. One redirect more than allowed fails the request.
    int max_redirects = 10;
    // Whether a redirect may lead from https to plain http, where the request's headers travel in the clear.
    bool allow_https_to_http_redirect = false;
    // Asked before each redirect is followed; `earlier` holds the addresses asked so far, in order.
    std::function<RedirectStep(const Url& next, std::span<const Url> earlier)> judge_redirect;

    // "" is no proxy, http_system_proxy the one that the environment names (http_proxy, no_proxy …), all
    // else an address: "socks5://name:password@127.0.0.1:1080". socks5 looks names up here, socks5h leaves
    // that to the proxy; http and https proxies serve every scheme. The environment's proxy is never asked
    // for a loopback address.
    std::string proxy;

    // "tun0": connections keep to this network interface (SO_BINDTODEVICE), and a request fails when that
    // is impossible. Names are still looked up the system's way, and a proxy on the loopback is reached
    // there.
    std::string device;

    // Asked for the very address that is about to be connected to, unless it is the system's proxy. Refused
    // ones are passed over. Called on the client's own thread: it must neither wait nor call the client.
    std::function<bool(const IpAddress& address)> allow_address;

    // Takes the place of the usual checks of the server's certificate: issuer, name and dates. Receives the
    // certificate in DER form; a failure becomes the request's cause. Called like allow_address.
    std::function<Result<>(ByteView certificate)> check_certificate;
};

inline constexpr std::string_view http_system_proxy = "system";

struct HttpRequest {
    explicit HttpRequest(Url to) : url(std::move(to)) {}

    Url url;
    std::string method = "GET";
    HttpHeaders headers;  // a User-Agent here replaces the client's
    std::string body;

    std::optional<std::chrono::milliseconds> total_timeout;  // replaces the client's, longer or shorter
    std::optional<std::uint64_t> body_limit;                 // of the response; exactly as many bytes pass
};

// The body of a response, read once from front to back. While nobody reads, at most 256 KiB of it wait here
// and the server is held back.
class HttpBody {
public:
    // The next bytes as soon as there are some, and no bytes at the end. A length over the request's limit
    // fails before anything is read. After a failure every call fails the same way.
    Task<HttpResult<Bytes>> read();

    // Everything that is left.
    Task<HttpResult<Bytes>> read_all();

    HttpBody(HttpBody&& other) noexcept : transfer_(std::move(other.transfer_)) {}
    HttpBody& operator=(HttpBody&& other) noexcept;
    ~HttpBody();

private:
    friend class HttpClient;
    explicit HttpBody(std::shared_ptr<CurlTransfer> transfer) : transfer_(std::move(transfer)) {}
    std::shared_ptr<CurlTransfer> transfer_;
};

struct HttpResponse {
    int status;
    HttpHeaders headers;
    Url url;                              // the address that answered, after all redirects
    std::optional<std::uint64_t> length;  // of the body, when the server announced it
    HttpBody body;
};

// Where an answer from that address redirects to. Nothing when it does not, or names no usable address.
std::optional<Url> redirect_target(const Url& from, int status, const HttpHeaders& headers);
inline std::optional<Url> redirect_target(const HttpResponse& response) {
    return redirect_target(response.url, response.status, response.headers);
}

// Any thread may use a client, and many tasks at once. Copies are handles of the same client, which keeps
// connections open for later requests; they close with the last handle.
class HttpClient {
public:
    // Fails only for a proxy that is no usable address.
    static Result<HttpClient> create(HttpClientSettings settings);

    // Sends a request and waits for the head of its response, whatever the status.
    Task<HttpResult<HttpResponse>> send(HttpRequest request) const;

private:
    explicit HttpClient(std::shared_ptr<CurlPool> pool) : pool_(std::move(pool)) {}
    static Task<HttpResult<HttpResponse>> run(std::shared_ptr<CurlPool> pool, HttpRequest request);
    std::shared_ptr<CurlPool> pool_;
};

}  // namespace qv::net
