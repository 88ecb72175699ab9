#include "src/update/feed/web_requests.h"

#include <fmt/core.h>

#include <utility>

#include "net/runtime.h"
#include "src/home/installed_version.h"

namespace qv::update {

net::HttpClientSettings update_client_settings(const home::Services& services) {
    return {.proxy = std::string(net::http_system_proxy), .check_certificate = services.check_certificate};
}

std::string update_user_agent() { return fmt::format("Quorvane2/{}-dev", home::program_version()); }

std::string status_text(int status) { return fmt::format("{} {}", status, net::http_reason(status)); }

Result<std::string> fetch_small_file(net::HttpClientSettings settings, std::string_view url,
                                     std::uint64_t max_bytes, std::chrono::milliseconds timeout) {
    QV_TRY(const auto client, net::HttpClient::create(std::move(settings)));
    QV_TRY(auto address, Url::parse(url));
    net::HttpRequest request(std::move(address));
    request.body_limit = max_bytes;
    request.total_timeout = timeout;
    QV_TRY(auto response, net::block_on(client.send(std::move(request))));
    if (response.status >= 400) return fail("HTTP " + status_text(response.status));
    QV_TRY(const auto body, net::block_on(response.body.read_all()));
    return std::string(body.begin(), body.end());
}

}  // namespace qv::update
