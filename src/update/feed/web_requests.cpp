#include "src/update/feed/web_requests.h"

#include <fmt/core.h>

#include <stop_token>
#include <utility>

#include "host/event_sink.h"
#include "net/cancel.h"
#include "net/runtime.h"
#include "src/home/installed_version.h"

namespace qv::update {

namespace {

net::Task<Result<std::string>> fetch(net::HttpClient client, net::HttpRequest request) {
    QV_CO_TRY(auto response, co_await client.send(std::move(request)));
    if (response.status >= 400) co_return fail("HTTP " + status_text(response.status));
    QV_CO_TRY(const auto body, co_await response.body.read_all());
    co_return std::string(body.begin(), body.end());
}

}  // namespace

net::HttpClientSettings update_client_settings(const home::Services& services) {
    return {.proxy = std::string(net::http_system_proxy), .check_certificate = services.check_certificate};
}

std::string update_user_agent() { return fmt::format("Quorvane2/{}-dev", home::program_version()); }

std::string status_text(int status) { return fmt::format("{} {}", status, net::http_reason(status)); }

Result<std::string> fetch_small_file(net::HttpClientSettings settings, std::string_view url,
                                     std::uint64_t max_bytes, std::chrono::milliseconds timeout) {
    QV_TRY(auto client, net::HttpClient::create(std::move(settings)));
    QV_TRY(auto address, Url::parse(url));
    net::HttpRequest request(std::move(address));
    request.body_limit = max_bytes;
    request.total_timeout = timeout;
    const net::CancelToken token;
    const std::stop_callback closing(host::closing_token(), [&token] { token.cancel(); });
    return net::block_on(net::run_under(token, fetch(std::move(client), std::move(request))));
}

}  // namespace qv::update
