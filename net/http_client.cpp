#include "net/http_client.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "net/curl_loop.h"
#include "net/http_head.h"

namespace qv::net {

namespace {

HttpError redirect_error(std::string cause) {
    return {Error(std::move(cause)).with_context("error following redirect"), true};
}

HttpError request_error(std::string cause) {
    return {Error(std::move(cause), ErrorKind::invalid_input).with_context("error sending request"), false};
}

bool is_web_address(const Url& url) { return url.scheme() == "http" || url.scheme() == "https"; }

// What libcurl needs to know of a proxy. Its own reader would assume for "http://proxy" the port 1080.
Result<std::string> proxy_address(const std::string& text) {
    if (text.empty() || text == http_system_proxy) return text;
    QV_TRY(auto url, Url::parse(text.contains("://") ? text : "http://" + text));
    constexpr std::array schemes{"http", "https", "socks5", "socks5h"};
    if (std::ranges::find(schemes, url.scheme()) == schemes.end() || url.host().empty())
        return fail("not a proxy address", ErrorKind::invalid_input);
    std::string login;
    if (!url.user().empty()) login = fmt::format("{}:{}@", url.user(), url.password());
    return fmt::format("{}://{}{}:{}", url.scheme(), login, url.host(), url.port_or_default().value_or(1080));
}

// Turns a request into the one that a redirect with this status asks for.
void redirect(HttpRequest& request, int status, Url next) {
    if (status <= 303 && request.method != "GET" && request.method != "HEAD") {
        request.method = "GET";
        request.body.clear();
        for (auto name : {"content-type", "content-encoding", "content-length"}) request.headers.remove(name);
    }
    if (!next.same_origin(request.url)) {  // credentials for one server are no business of another
        for (auto name : {"authorization", "cookie", "proxy-authorization"}) request.headers.remove(name);
    }
    request.url = std::move(next);
}

}  // namespace

std::optional<Url> redirect_target(const Url& from, int status, const HttpHeaders& headers) {
    constexpr std::array statuses{301, 302, 303, 307, 308};
    if (std::ranges::find(statuses, status) == statuses.end()) return std::nullopt;
    auto location = headers.find("location");
    if (!location) return std::nullopt;
    auto next = from.join(*location);
    return next ? std::optional(*std::move(next)) : std::nullopt;
}

// --- The body -------------------------------------------------------------------------------------

HttpBody& HttpBody::operator=(HttpBody&& other) noexcept {
    std::swap(transfer_, other.transfer_);
    return *this;
}

HttpBody::~HttpBody() {
    if (transfer_) end_transfer(std::move(transfer_));
}

Task<HttpResult<Bytes>> HttpBody::read() { return transfer_bytes(transfer_); }

Task<HttpResult<Bytes>> HttpBody::read_all() {
    return [](std::shared_ptr<CurlTransfer> transfer) -> Task<HttpResult<Bytes>> {
        Bytes all;
        while (true) {
            auto more = co_await transfer_bytes(transfer);
            if (!more) co_return std::unexpected(std::move(more).error());
            if (more->empty()) co_return all;
            if (all.empty()) {
                all = *std::move(more);
            } else {
                all.insert(all.end(), more->begin(), more->end());
            }
        }
    }(transfer_);
}

// --- The client -----------------------------------------------------------------------------------

Result<HttpClient> HttpClient::create(HttpClientSettings settings) {
    QV_TRY(settings.proxy, with_context(proxy_address(settings.proxy), "proxy"));
    return HttpClient(make_curl_pool(std::move(settings)));
}

Task<HttpResult<HttpResponse>> HttpClient::send(HttpRequest request) const {
    return run(pool_, std::move(request));
}

Task<HttpResult<HttpResponse>> HttpClient::run(std::shared_ptr<CurlPool> pool, HttpRequest request) {
    const HttpClientSettings& settings = settings_of(*pool);
    if (!is_web_address(request.url))
        co_return std::unexpected(request_error("not an http or https address"));
    if (!is_http_token(request.method)) co_return std::unexpected(request_error("malformed method"));
    for (const auto& [name, value] : request.headers) {
        if (!is_http_token(name) || !is_http_field_value(value))
            co_return std::unexpected(request_error("malformed header"));
    }

    auto deadline = never;
    if (auto limit = request.total_timeout ? request.total_timeout : settings.total_timeout)
        deadline = time_after(*limit);

    std::vector<Url> earlier;
    while (true) {
        auto transfer = start_transfer(pool, {.url = request.url.without_fragment().text(),
                                              .method = request.method,
                                              .headers = request.headers,
                                              .body = request.body,
                                              .deadline = deadline,
                                              .body_limit = request.body_limit});
        if (!transfer)
            co_return std::unexpected(
                HttpError(transfer.error().with_context("error sending request"), false));
        HttpBody body(*std::move(transfer));
        auto head = co_await transfer_head(body.transfer_);
        if (!head) co_return std::unexpected(std::move(head).error());

        auto next = settings.max_redirects > 0 ? redirect_target(request.url, head->status, head->headers)
                                               : std::nullopt;
        auto step = RedirectStep::follow;
        if (next) {
            earlier.push_back(request.url);
            if (earlier.size() > static_cast<std::size_t>(settings.max_redirects))
                co_return std::unexpected(redirect_error("too many redirects"));
            if (settings.judge_redirect) step = settings.judge_redirect(*next, earlier);
        }
        if (!next || step == RedirectStep::stop) {
            co_return HttpResponse{.status = head->status,
                                   .headers = std::move(head->headers),
                                   .url = std::move(request.url),
                                   .length = head->length,
                                   .body = std::move(body)};
        }
        if (step == RedirectStep::refuse) co_return std::unexpected(redirect_error("not allowed"));
        if (!is_web_address(*next)) co_return std::unexpected(redirect_error("not an http or https address"));
        if (request.url.scheme() == "https" && next->scheme() == "http" &&
            !settings.allow_https_to_http_redirect)
            co_return std::unexpected(redirect_error("from https to plain http"));
        redirect(request, head->status, *std::move(next));
    }
}

}  // namespace qv::net
